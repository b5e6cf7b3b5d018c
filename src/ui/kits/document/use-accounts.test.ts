import { expect, test } from 'vitest';
import { accountCard } from '../../testing.ts';
import { findMoneyAccount } from './use-accounts.ts';

const cards = [
  accountCard(1, '13', 'الأموال الجاهزة'),
  accountCard(2, '131', 'الصندوق'),
  accountCard(3, '132', 'البنك'),
  accountCard(4, '1291', 'عهدة سامر'),
  accountCard(5, '3', 'صافي المشتريات'),
  accountCard(6, '31', 'المشتريات'),
  accountCard(7, '4', 'صافي المبيعات'),
  accountCard(8, '41', 'المبيعات'),
];

test.each([
  ['132', '132'],
  ['31', '131'],
  ['٣١', '131'],
  ['بنك', '132'],
  ['1291', '1291'],
  ['عهدة', '1291'],
  ['1291 - عهدة سامر', '1291'],
  ['صافي المشتريات', '3'],
  ['3', undefined],
  ['13', undefined],
  ['4', undefined],
  ['', undefined],
])('money that goes to «%s» goes to %s', (text, number) => {
  expect(findMoneyAccount(cards, text)?.accountNumber).toBe(number);
});
