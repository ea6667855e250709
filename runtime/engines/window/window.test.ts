import { expect, test } from 'vitest';
import { dayMs } from '../../../common/time/durations.ts';
import { chatLinesToHide, type WindowLine } from './chat-lines-to-hide.ts';
import { shortenCondensedArgs } from './condensed-call.ts';
import { oldestToHide } from './oldest-to-hide.ts';
import type { WindowItem } from './window-item.ts';
import { condensedOutput, windowPlan } from './window-plan.ts';

const prefix = 'Output set aside when that piece of work was finished.';

test('a condensed output keeps its opening and the values that fit', () => {
  const values = String.raw`(https://a.org/x?y=1). <b>ida@b.org</b>, C:\Users\ida\a.txt; ~/notes/b src/ü.ts plan.md. tsk_0123abcd plan.md`;
  const condensed = condensedOutput(`One\n\n two /${'x'.repeat(300)} ${values}`.padEnd(1000));
  const body = `${prefix} It began: ${'One two /'.padEnd(133, 'x')} …`;
  const list = String.raw`https://a.org/x?y=1, ida@b.org, C:\Users\ida\a.txt, ~/notes/b, src/ü.ts, plan.md, tsk_0123abcd`;
  expect(condensed).toBe(`${body}\nValues in it: ${list}`);
  expect(condensedOutput(' \n'.repeat(50))).toBe(prefix);
});

test.each(['a', 'a.', 'a/', 'a@', 'a_', 'C:\\', '.'])(
  'a megabyte of %j does not stall the search for values',
  (piece) => {
    expect(condensedOutput(piece.repeat(1_000_000)).length).toBeLessThan(2100);
  },
);

test('finished work is condensed or hidden; current, pinned and short work stays', () => {
  const call = { name: 'files.write', args: { list: [{ text: 'x'.repeat(1000) }] }, output: 'word '.repeat(400) };
  const item = (itemId: string, more: Partial<WindowItem> = {}): WindowItem => ({
    itemId,
    kind: 'tool',
    state: 'keep',
    runId: 'old',
    call,
    ...more,
  });
  const items = [
    item('long'),
    item('thought', { kind: 'reasoning', call: undefined, text: 'Hm, well.' }),
    item('script', { call: { ...call, name: 'exec' }, origin: { engine: 'codex' } }),
    item('short', { call: { ...call, args: {}, output: 'ok' } }),
    item('current', { runId: 'now' }),
    item('pinned'),
    item('nested', { nested: true }),
    item('line', { kind: 'message' }),
  ];
  const options = { pinned: new Set(['pinned']), runs: new Set(['now']) };
  expect(windowPlan(items, options)).toMatchObject([
    { itemId: 'long', state: 'condensed', text: expect.stringContaining('It began: word word') },
    { itemId: 'thought', state: 'hidden', saves: 5 },
    { itemId: 'script', text: expect.stringContaining('calls omitted: 1.') },
  ]);
  const withRecent = windowPlan(items, { ...options, recent: new Set(['long', 'script']) });
  expect(withRecent.map(({ itemId }) => itemId)).toEqual(['thought', 'current']);
  const text = `${'x'.repeat(300)}… [700 characters left out – context.restore returns the call]`;
  expect(shortenCondensedArgs(item('a', { state: 'condensed' })).call?.args).toEqual({ list: [{ text }] });
});

test.each<[string, [age: number, tokens: number][], string[]]>([
  [
    'older than two days',
    [
      [0, 1],
      [2 * dayMs, 1],
      [2 * dayMs + 1, 1],
      [9 * dayMs, 1],
    ],
    ['2'],
  ],
  [
    'beyond the newest 24,000 tokens',
    [
      [0, 23_999],
      [0, 1],
      [0, 1],
    ],
    ['2'],
  ],
  [
    'behind one huge line',
    [
      [0, 50_000],
      [0, 1],
    ],
    ['1'],
  ],
])('chat lines are hidden when %s, unless protected', (_, newestFirst, hidden) => {
  const lines = newestFirst.map(
    ([age, tokens], index): WindowLine => ({
      itemId: String(index),
      state: 'keep',
      order: -index,
      createdAt: -age,
      tokens,
    }),
  );
  expect(chatLinesToHide(lines.reverse(), new Set(['3'])).map(({ itemId }) => itemId)).toEqual(hidden);
});

test('the oldest work is hidden until the need is met, or not at all', () => {
  const items = ['message', 'pinned', 'a', 'b', 'c', 'newest'].map((id) => ({
    itemId: id,
    kind: id,
    runId: id,
    tokens: 10,
  }));
  const hide = (need: number) => oldestToHide(items, need, { pinned: new Set(['pinned']), newestRun: 'newest' });
  expect([hide(0), hide(11), hide(31)]).toEqual([[], ['a', 'b'], []]);
});
