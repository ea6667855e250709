import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { placeWindow } from './place-window.ts';
import { readWindowState, writeWindowState } from './window-state.ts';

const left = { x: 0, y: 0, width: 1920, height: 1040 };
const right = { x: 1920, y: 0, width: 1280, height: 1000 };

test.each([
  ['on the screen where it was', { x: 2000, y: 100, width: 800, height: 600 }, { x: 2000, y: 100 }],
  ['in the middle when that screen is gone', { x: 5000, y: 100, width: 800, height: 600 }, { x: 560, y: 220 }],
  ['wholly in sight', { x: 3000, y: 900, width: 800, height: 600 }, { x: 2400, y: 400 }],
  ['no larger than the screen', { x: -50, y: 0, width: 1800, height: 3000 }, { x: 0, y: 0, height: 1040 }],
])('a window opens %s', (_, bounds, wanted) => {
  expect(placeWindow(bounds, left, [left, right])).toMatchObject(wanted);
});

test('the first window leaves room around it on a small screen', () => {
  const small = { x: 0, y: 0, width: 1280, height: 800 };
  expect(placeWindow(undefined, small, [small])).toEqual({ x: 20, y: 20, width: 1240, height: 760 });
});

test('the state of the window survives in its file, and what is damaged in it does not count', () => {
  const folder = tempFolder();
  const state = { bounds: { x: -5, y: 20, width: 900, height: 700 }, maximized: true, theme: 'dark' } as const;
  writeWindowState(folder, state);
  expect(readWindowState(folder)).toEqual(state);
  for (const width of [0, 1_000_000, '900', null]) {
    const bounds = { ...state.bounds, width };
    writeFileSync(join(folder, 'window-state.json'), JSON.stringify({ bounds, maximized: 'yes', theme: 'blue' }));
    expect(readWindowState(folder)).toEqual({ maximized: false });
  }
});
