import { expect, test } from 'vitest';
import { keyEvents, parseKeyCombo } from './keys.ts';

/** "down Control 2": what is sent, its key, and the modifiers held; with the text that it types. */
const pressed = (combo: string) => {
  const parsed = parseKeyCombo(combo);
  return (
    parsed &&
    keyEvents(parsed).map(({ type, key, modifiers, text }) => [type, key, modifiers, ...(text ? [text] : [])].join(' '))
  );
};

test.each([
  [
    'Control+Shift+Tab',
    [
      'rawKeyDown Control 2',
      'rawKeyDown Shift 10',
      'rawKeyDown Tab 10',
      'keyUp Tab 10',
      'keyUp Shift 2',
      'keyUp Control 0',
    ],
  ],
  ['Shift+a', ['rawKeyDown Shift 8', 'keyDown A 8 A', 'keyUp A 8', 'keyUp Shift 0']],
  ['ctrl+A', ['rawKeyDown Control 2', 'rawKeyDown A 2', 'keyUp A 2', 'keyUp Control 0']],
  ['Control++', ['rawKeyDown Control 2', 'rawKeyDown + 2', 'keyUp + 2', 'keyUp Control 0']],
  ['+', ['keyDown + 0 +', 'keyUp + 0']],
  [' RETURN ', ['keyDown Enter 0 \r', 'keyUp Enter 0']],
  ['Esc', ['rawKeyDown Escape 0', 'keyUp Escape 0']],
  ['😀', ['keyDown 😀 0 😀', 'keyUp 😀 0']],
  ['Ctrl+', undefined],
  ['a+b', undefined],
  ['F13', undefined],
  ['toString', undefined],
  ['', undefined],
])('"%s" presses %j', (combo, events) => {
  expect(pressed(combo)).toEqual(events);
});

test('an agent’s shortcut is for the page alone', () => {
  const events = keyEvents(parseKeyCombo('Control+W') ?? { held: [], main: { key: '', code: '' } });
  for (const event of events) expect(event).not.toHaveProperty('nativeVirtualKeyCode');
});
