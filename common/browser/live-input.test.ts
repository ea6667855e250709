import { expect, test } from 'vitest';
import { inputCommand, pictureGeometry } from './input-commands.ts';
import { readLiveInput } from './read-live-input.ts';

const middle = { x: 200, y: 150, width: 400, height: 300 };
const key = { kind: 'key', type: 'down', code: '' };
const mouse = { kind: 'mouse', type: 'down', ...middle };

test.each([
  [mouse, { type: 'mousePressed', x: 640, y: 400, button: 'left', buttons: 1, clickCount: 1 }],
  [
    { ...mouse, button: 'right' },
    { button: 'right', buttons: 2 },
  ],
  [
    { ...mouse, button: 'middle', buttons: 4 },
    { button: 'left', buttons: 1, modifiers: 2 },
  ],
  [
    { ...mouse, type: 'up', button: 'right' },
    { type: 'mouseReleased', buttons: 0 },
  ],
  [
    { ...mouse, type: 'move', buttons: 1 },
    { type: 'mouseMoved', button: 'left' },
  ],
  [
    { kind: 'wheel', ...middle, deltaY: 3 },
    { type: 'mouseWheel', deltaX: 0, deltaY: 3 },
  ],
  [
    { ...key, key: 'a', modifiers: 2 },
    { type: 'rawKeyDown', windowsVirtualKeyCode: 65, modifiers: 2 },
  ],
  [
    { ...key, key: 'a', modifiers: 3 },
    { type: 'keyDown', text: 'a', modifiers: 0 },
  ],
  [
    { ...key, key: 'Enter', keyCode: 0 },
    { type: 'keyDown', text: '\r', windowsVirtualKeyCode: 13 },
  ],
  [{ ...key, key: 'Enter', modifiers: 4 }, { type: 'rawKeyDown' }],
  [
    { ...key, key: 'F12' },
    { type: 'rawKeyDown', windowsVirtualKeyCode: 123 },
  ],
  [
    { ...key, key: 'é' },
    { type: 'keyDown', text: 'é', windowsVirtualKeyCode: 0 },
  ],
  [{ kind: 'text', text: 'two\nlines' }, { text: 'two\nlines' }],
])('%j reaches the page as it was meant', (input, params) => {
  const geometry = pictureGeometry({ deviceWidth: 1280, deviceHeight: 800 });
  expect(inputCommand(readLiveInput(input), geometry).params).toMatchObject(params);
});

test('no key of a viewer opens the browser’s own windows or pastes what the person at the PC has copied', () => {
  const opensTab = inputCommand(readLiveInput({ ...key, key: 't', modifiers: 2 }), undefined);
  expect(opensTab.params).not.toHaveProperty('nativeVirtualKeyCode');
  const pasting = [
    { key: 'v', modifiers: 2 },
    { key: 'V', modifiers: 10 },
    { key: 'v', modifiers: 4 },
    { key: 'x', keyCode: 86, modifiers: 2 },
    { key: 'Insert', modifiers: 8 },
  ];
  for (const one of pasting) expect(() => readLiveInput({ ...key, ...one }), one.key).toThrow('(key)');
  expect(readLiveInput({ ...key, key: '√', keyCode: 86, modifiers: 3 })).toMatchObject({ key: '√' });
});

test('a point is found below what the browser shows above the page, and needs a picture', () => {
  const geometry = pictureGeometry({ deviceWidth: 1280, deviceHeight: 800, offsetTop: 100 });
  const at = (y: number) => inputCommand(readLiveInput({ ...mouse, y }), geometry).params;
  expect([at(150), at(0)]).toMatchObject([{ x: 640, y: 300 }, { y: 0 }]);
  expect(() => inputCommand(readLiveInput(mouse), pictureGeometry({}))).toThrow(/^There is no picture of this tab yet/);
});

test.each([
  ['input', null],
  ['kind', { kind: 'touch' }],
  ['width', { ...mouse, width: 0 }],
  ['x', { ...mouse, x: 401 }],
  ['buttons', { ...mouse, buttons: 8 }],
  ['clicks', { ...mouse, clicks: 1.5 }],
  ['deltaY', { kind: 'wheel', ...middle, deltaY: 10_001 }],
  ['key', { ...key, key: '\n' }],
  ['code', { ...key, key: 'a', code: 'Key-A' }],
  ['text', { kind: 'text', text: 'a\0' }],
  ['text', { kind: 'text', text: 'a'.repeat(2001) }],
])('an input with a wrong "%s" is refused', (name, input) => {
  expect(() => readLiveInput(input)).toThrow(`Invalid browser input (${name}).`);
});
