import { expect, test } from 'vitest';
import { parseKeys } from './key-codes.ts';

const combinations: [keys: string, codes: number[] | string][] = [
  ['Ctrl + Shift + T', [17, 16, 84]],
  ['s+ctrl+ctrl', [17, 83]],
  ['ctrl++', [17, 187]],
  ['+', [187]],
  ['shift+ctrl', [16, 17]],
  ['F13', [124]],
  ['numpad7', [103]],
  ["'", [222]],
  ['f25', 'Unknown key "f25".'],
  ['constructor', 'Unknown key "constructor".'],
  ['é', 'Unknown key "é".'],
  ['ctrl+a+b', 'Press one main key at a time ("ctrl+a+b" has 2).'],
  ['a+b+c+d+e', 'Invalid key combination "a+b+c+d+e".'],
  [' ', 'Name a key, e.g. "enter" or "ctrl+s".'],
  ['alt+ctrl+del', 'Ctrl+Alt+Delete counts only from a real keyboard'],
  ['win+shift+l', 'Win+L locks the computer; I keep the screen unlocked.'],
];

test.each(combinations)('%s presses %j', (keys, codes) => {
  if (typeof codes === 'string') expect(() => parseKeys(keys)).toThrow(codes);
  else expect(parseKeys(keys)).toEqual(codes);
});
