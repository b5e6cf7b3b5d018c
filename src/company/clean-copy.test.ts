/*
 * Checks on literal Windows and Unix paths, without a server, that new file names are built from
 * the path text alone.
 */
import { expect, test } from 'vitest';
import { placeFiles } from './clean-copy.ts';

test('files keep their folders and endings, whatever system the server runs on', () => {
  const file = (path: string, isLog = false) => ({ logicalName: '', path, isLog });
  const windows = [
    file('D:\\Data\\MorDb001.mdf'),
    file('E:\\Logs\\MorDb001_log.ldf', true),
    file('D:\\More\\second.ndf'),
  ];
  expect(placeFiles(windows, 'MorDb002')).toEqual([
    'D:\\Data\\MorDb002.mdf',
    'E:\\Logs\\MorDb002_log.ldf',
    'D:\\More\\MorDb002_data2.ndf',
  ]);
  // The dot in data.d belongs to a folder, so both files lack an ending and get the default one.
  expect(placeFiles([file('/var/data.d/books'), file('/var/data.d/log', true)], 'MorDb002')).toEqual([
    '/var/data.d/MorDb002.mdf',
    '/var/data.d/MorDb002_log.ldf',
  ]);
});
