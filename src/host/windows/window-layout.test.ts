import { expect, test } from 'vitest';
import { getMenuOverlayBounds, type MenuPlace } from './menu-overlay-position.ts';
import {
  fitBoundsToWorkArea,
  fitWindowOptionsToWorkArea,
  getWorkspaceWindowInitialBounds,
} from './window-layout.ts';

const area = (width: number, height: number, x = 0, y = 0) => ({ x, y, width, height });
const sizes = (width: number, height: number, minWidth: number, minHeight: number) => ({
  width,
  height,
  minWidth,
  minHeight,
});

test.each([
  ['a large window', sizes(1800, 900, 1120, 720), area(1280, 720), 16, sizes(1248, 688, 1120, 688)],
  ['the main window', sizes(1420, 900, 1120, 720), area(1024, 640), 0, sizes(1024, 640, 1024, 640)],
  ['a small window', sizes(304, 166, 304, 166), area(1280, 720), 16, sizes(304, 166, 304, 166)],
])('the size of %s fits the work area', (_name, options, workArea, margin, fitted) => {
  expect(fitWindowOptionsToWorkArea(options, workArea, margin)).toEqual(fitted);
});

const leftDisplay = area(1280, 720, -1280, 0);

test.each([
  ['shrinks', { ...area(1500, 900, -1700, -50), minWidth: 1000, minHeight: 700 }, area(1248, 688, -1264, 16)],
  ['moves', area(400, 300, 100, 600), area(400, 300, 0 - 16 - 400, 720 - 16 - 300)],
  ['stays', area(400, 300, -900, 200), area(400, 300, -900, 200)],
])('a window that exists %s', (_name, bounds, fitted) => {
  expect(fitBoundsToWorkArea(bounds, leftDisplay, 16)).toMatchObject(fitted);
});

test('a work window never leaves a small work area', () => {
  const small = area(1024, 640);
  const size = fitWindowOptionsToWorkArea({ width: 1280, height: 620 }, small);
  expect(getWorkspaceWindowInitialBounds(size, small, small, 5)).toEqual(area(1024 - 32, 640 - 32, 16, 16));
});

const menu: MenuPlace = {
  rect: { x: 1000, y: 10, width: 80, height: 32 },
  width: 176,
  height: 260,
  sourceBounds: { x: 0, y: 0 },
  sourceZoomFactor: 0.9,
};

test.each([
  ['below its button', {}, area(176, 274, 936 - 88, 48)],
  [
    'with room for submenus on its left',
    { rect: { ...menu.rect!, x: 900 }, hasSubmenu: true, submenuItemCount: 4 },
    area(176 + 188, 260 + 4 * 33 + 24, 846 - 88 - 188, 48),
  ],
  ['inside the work area', { rect: { ...menu.rect!, x: 2100 } }, area(176, 274, 1920 - 176 - 8, 48)],
  ['not too narrow or low', { width: 100, height: 20 }, area(168, 60 + 14, 936 - 84, 48)],
  ['not too wide or high', { width: 300, height: 1000 }, area(260, 460 + 14, 936 - 130, 48)],
  ['without any numbers', { rect: undefined, width: undefined, height: undefined }, area(176, 274, 8, 10)],
])('a menu opens %s', (_name, changes, bounds) => {
  expect(getMenuOverlayBounds({ ...menu, ...changes }, area(1920, 1040))).toEqual(bounds);
});

test('on a low display a menu stays below its button, and scrolls', () => {
  expect(getMenuOverlayBounds(menu, area(683, 240))).toMatchObject({ y: 48, height: 240 - 48 - 8 });
});
