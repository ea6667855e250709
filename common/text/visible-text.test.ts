import { expect, test } from 'vitest';
import { visibleLine, visibleText } from './visible-text.ts';

test.each([
  ['rm \u202eexe.txt', 'rm ⟨U+202E⟩exe.txt'],
  ['a\u200bb\u00a0c\rd\u2028e\u{e0041}', 'a⟨U+200B⟩b⟨U+00A0⟩c⟨U+000D⟩d⟨U+2028⟩e⟨U+E0041⟩'],
  ['r\u200cm \u200d', 'r⟨U+200C⟩m ⟨U+200D⟩'],
  ['می\u200cخواهم 👩\u200d💻 ❤\ufe0f', 'می\u200cخواهم 👩\u200d💻 ❤\ufe0f'],
  ['if\r\n\tso', 'if\n\tso'],
  [`e\u0301 a${'\u0334'.repeat(300)}b`, `e\u0301 a${'\u0334'.repeat(8)}⟨292 marks⟩b`],
  ['\ufeffArt;\ufeffMai', 'Art;⟨U+FEFF⟩Mai'],
])('%j is shown as it is', (text, shown) => {
  expect(visibleText(text)).toBe(shown);
});

test('on one line, a line break is still seen', () => {
  expect(visibleLine('\necho  hi\n\n rm -r x\n', 40)).toBe('echo hi ⏎ rm -r x');
});
