import { expect, test } from 'vitest';
import { readNodes, type UiNode } from '../../../common/desktop/ui-node.ts';
import type { MaskedText } from '../../../common/portion.ts';
import { ElementRefs } from './element-refs.ts';
import { chromeFrameNote, nodeLine, renderTree } from './render-tree.ts';

const mask = (text: string) => text.replace('hunter2-hunter2', '…') as MaskedText;
const node = (role: string, more?: object): UiNode => ({ d: 0, p: -1, rid: role, role, patterns: [], ...more });

test('a window is read with a ref for each element that says something', () => {
  const refs = new ElementRefs();
  const nodes = readNodes([
    { rid: 'w', role: 'window', name: 'Pay "now"' },
    { rid: 'p', role: 'pane', p: 0, d: 1 },
    { rid: 'b', role: 'button', p: 1, d: 2, name: 'OK', patterns: ['invoke', 3], rect: [10, 20, 31, 10] },
    { rid: 'late', role: 'text', p: 9, name: 'Loose', rect: [1, 2, 3] },
    { rid: 'line', role: 'separator', p: 0, patterns: ['invoke'] },
    { rid: 'nameless' },
    'noise',
  ]);
  const text = [
    String.raw`- window "Pay \"now\"" [ref=e1]`,
    '  - button "OK" [ref=e2] (invoke) @26,25',
    '- text "Loose" [ref=e3]',
  ].join('\n');
  expect(renderTree(nodes, 7, refs, mask)).toEqual({ text, count: 3 });
  expect(renderTree(nodes, 7, refs, mask).text).toBe(text);
  expect(refs.get(' [ref=e2] ')).toMatchObject({ hwnd: 7, rid: 'b', patterns: ['invoke'] });
});

test.each([
  ['a password by its field', { name: 'Login', secret: true, patterns: ['value'] }, '= •••• (password field)'],
  ['a password by its label', { name: 'Kennwort', value: 'hunter2' }, '= •••• (7 characters)'],
  ['a card by its label', { name: 'Card number', value: '4111 1111 1111 1234' }, '= •••• 1234'],
  ['an ordinary field', { name: 'City', value: 'Köln  "Süd"' }, String.raw`= "Köln \"Süd\""`],
  ['lines, as they go back in', { name: 'Text', value: 'Dear Ben,\n\nhello' }, String.raw`= "Dear Ben,\n\nhello"`],
  [
    'a long text',
    { name: 'Text', value: 'a'.repeat(301) },
    `= "${'a'.repeat(300)}" [goes on: a search for it shows more]`,
  ],
  [
    'a long text with a secret at the cut',
    { name: 'Text', value: `${'a'.repeat(295)}hunter2-hunter2` },
    `= "${'a'.repeat(295)}…" [goes on: a search for it shows more]`,
  ],
  ['a text that its program gives in part', { name: 'Text', value: 'Dear', cut: true }, '= "Dear" [goes on]'],
  ['nothing', { name: 'Count', value: 0 }, '= 0'],
  ['an empty field', { name: 'Pin', value: '', patterns: ['value'] }, undefined],
])('a value is shown as it may be: %s', (_, more, shown) => {
  const line = nodeLine(node('edit', more), 'e1', mask);
  expect(line).toBe([`- edit "${more.name}" [ref=e1]`, shown].filter(Boolean).join(' '));
});

test('the oldest elements are forgotten, and their refs never given again', () => {
  const counter = { next: 1 };
  const refs = new ElementRefs(counter, 2);
  const seen = ['a', 'b', 'a', 'c', 'b'].map((rid) => refs.ref({ hwnd: 1, rid, name: '', role: 'button' }));
  expect(seen).toEqual(['e1', 'e2', 'e1', 'e3', 'e4']);
  expect([refs.get('e1'), refs.get('e2')]).toEqual([undefined, undefined]);
});

test.each([
  ['Shop - Google Chrome', '- window', /^This Chrome window's/],
  ['Shop - Microsoft\u200b Edge  ', '- window', /^This Edge window's/],
  ['Shop - Google Chrome', '- window\n  - document "Shop"', undefined],
  ['Shop', '- window', undefined],
])('a browser without its page: %s', (title, text, note) => {
  const said = chromeFrameNote(title, text);
  if (note) expect(said).toMatch(note);
  else expect(said).toBeUndefined();
});
