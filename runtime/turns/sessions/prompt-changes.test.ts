import { expect, test } from 'vitest';
import { stableChanges, volatileChanges } from './prompt-changes.ts';

test('only changed volatile sections are sent; a failed one is neither new nor gone, and pointers go on to hold', () => {
  const section = (name: string, text: string) => ({ name, text });
  const pointers = section('memory', '## From my memory');
  const first = volatileChanges([section('a', '## A'), section('b', '## B (2)\nx'), section('c', '## C'), pointers]);
  const second = volatileChanges(
    [section('a', '## A'), { ...section('c', ''), failed: true }, section('d', '## D')],
    first.sections,
  );
  expect(second.text).toBe('## D\n\nNo longer current: B.');
  expect(
    volatileChanges([section('a', '## A'), section('c', '## C'), section('d', '## D')], second.sections).text,
  ).toBe('');
});

const long = (word: string) => Array.from({ length: 900 }, (_, n) => `${word} ${n}`).join('\n');

test.each([
  ['rules', '# Rules\na\nb', '# Rules\n\na  \nb', ''],
  ['rules', '# Rules\na\nb\nc', '# Rules\na\nx\nc', '## Rules\nwas: b\nnow: x'],
  ['rules', `# Rules\n${long('a')}`, '', '## Rules\nThis part is not in my standing text any more.'],
  [
    'system-md',
    `# How I work\n## My role\n${long('a')}`,
    `# How I work\n## My role\n${long('b')}`,
    expect.stringContaining('it is my SYSTEM.md'),
  ],
  ['rules', long('a'), long('b'), expect.stringContaining('as it reads now:\nb 0')],
])('a changed stable section is told (%#)', (name, was, text, told) => {
  expect(
    stableChanges([{ name, text }], { [name]: was })
      .text.split('\n\n')
      .slice(1)
      .join(),
  ).toEqual(told);
});
