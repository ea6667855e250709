import { expect, onTestFinished, test, vi } from 'vitest';
import { sampleLine } from '../../../../tests/support/sample-line.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import {
  dropChatLines,
  findLine,
  historyComplete,
  holdLines,
  linesOf,
  loadLinesOnce,
  maxKeptChats,
  putLine,
  showLinesAround,
  showNewestLines,
} from './lines-store.ts';

const ids = Array.from({ length: maxKeptChats + 2 }, (_, n) => `bounded-${n}`);
const [first = '', second = ''] = ids;
const linesIn = (conversationId: string, count: number) =>
  Array.from({ length: count }, (_, n) => sampleLine(n + 1, { conversationId }));

function cleanUp() {
  onTestFinished(() => ids.forEach(dropChatLines));
}

test('the chat read longest ago keeps only its last line and what is unsent, unless a view holds it', async () => {
  cleanUp();
  const call = vi.spyOn(rpc, 'call');
  onTestFinished(() => call.mockRestore());
  onTestFinished(holdLines(first));
  putLine(sampleLine(0, { id: 'unsent', conversationId: second, state: 'sending' }), { create: true });
  for (const id of ids) {
    call.mockResolvedValue(linesIn(id, 10) as never);
    await loadLinesOnce(id);
  }
  expect(linesOf(first)).toHaveLength(10);
  expect(linesOf(second).map(({ id }) => id)).toEqual(['m10', 'unsent']);
  expect(historyComplete(second)).toBe(false);
});

test('a busy chat grows only while it is on screen', () => {
  cleanUp();
  const letGo = holdLines(first);
  for (const line of [...linesIn(first, 300), ...linesIn(second, 300)]) putLine(line, { create: true });
  expect(linesOf(first)).toHaveLength(300);
  letGo();
  for (const id of [first, second]) {
    expect(linesOf(id).length).toBeLessThanOrEqual(120);
    expect(linesOf(id).at(-1)?.seq).toBe(300);
  }
});

test('a line that is shown far back in a chat is found, and an older one that is not shown is none', async () => {
  cleanUp();
  const history = linesIn(first, 400);
  const call = vi
    .spyOn(rpc, 'call')
    .mockImplementation((async (_: string, { afterSeq, beforeSeq = 401 }: Record<string, number>) =>
      afterSeq === undefined
        ? history.filter(({ seq }) => seq < beforeSeq).slice(-60)
        : history.filter(({ seq }) => seq > afterSeq).slice(0, 60)) as never);
  onTestFinished(() => call.mockRestore());
  await loadLinesOnce(first);
  await showLinesAround(first, { beforeSeq: 100 });
  expect(['m100', 'm400', 'm10'].map((id) => findLine(first, id)?.seq)).toEqual([100, 400, undefined]);
  showNewestLines(first);
  expect(findLine(first, 'm100')).toBeUndefined();
});
