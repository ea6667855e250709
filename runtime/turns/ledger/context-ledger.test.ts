import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { hourMs, weekMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { totalCost } from './context-item.ts';
import { fitWindow } from './fold/fit-window.ts';
import { hideInCopy } from './fold/hide-items.ts';
import { shownTokens } from './history/as-shown.ts';
import { pastMessages } from './history/past-messages.ts';
import { recordText } from './history/record-text.ts';
import { marasThread } from './ledger.test-support.ts';

const report = `See /srv/data/report.csv ${'and more words '.repeat(300)}`;

test('finished work is condensed first, then the oldest goes; a restored item stays', async () => {
  const { services, mara, store, past, items } = await marasThread();
  for (let n = 0; n < 4; n++) past(`Line ${n}`, report);
  services.ledger.mark(mara, 'main', [{ itemId: 't2', state: 'keep', by: 'restore', reason: '' }]);
  const states = () => items().flatMap(({ kind, state }) => (kind === 'tool' ? state : []));

  fitWindow(services, store, 'run_next', 12_000);
  expect(states()).toEqual(['keep', 'condensed', 'condensed', 'keep']);
  const history = pastMessages(services.ledger.entries(mara, 'main'), [
    { name: 'tools.call', description: '', inputSchema: {} },
  ]);
  const calls = history.flatMap((message) => (message.role === 'assistant' ? message.calls : []));
  expect(calls[1]).toMatchObject({
    tool: 'tools.call',
    output: expect.stringMatching(/report\.csv.*"compacted":"t5"/s),
  });
  expect(new Set(calls.map(({ id }) => id)).size).toBe(4);

  fitWindow(services, store, 'run_next', 1000);
  expect(shownTokens(services.ledger.entries(mara, 'main'))).toBeLessThanOrEqual(1000);
});

test('what people said stays longer than old work, with the question that it answered', async () => {
  const { services, mara, store, past } = await marasThread();
  past('Never write to Paul Kern', report);
  past('No, no banner');
  services.clock.advance(weekMs);
  for (let n = 0; n < 4; n++) past(`Line ${n}`, report);
  fitWindow(services, store, 'run_next', 6000);
  const shown = JSON.stringify(pastMessages(services.ledger.entries(mara, 'main'), []));
  expect(shown).toMatch(/Never write to Paul Kern.*Done\..*No, no banner.*Line 3/s);
  expect(shownTokens(services.ledger.entries(mara, 'main'))).toBeLessThanOrEqual(6000);
});

test.each([
  ['what is planned for each hour', `meta = '{"scheduleId":"1.1.9"}'`],
  ['the talk of colleagues', `author_id = 'per_ann00000'`],
])('%s does not push out what the owner said, nor does the long question before it', async (_, others) => {
  const { services, mara, store, past, answered } = await marasThread();
  answered('Whom do you write to?', `To all of these, and to Paul Kern: ${report}`);
  past('Never write to Paul Kern');
  for (let n = 0; n < 60; n++) {
    services.clock.advance(hourMs);
    const { line } = past('Look at the orders');
    services.db.run(`UPDATE messages SET ${others} WHERE id = ?`, [line.id]);
  }
  past('And now?', report);
  fitWindow(services, store, 'run_next', 4000);
  const shown = JSON.stringify(pastMessages(services.ledger.entries(mara, 'main'), []));
  expect(shown).toContain('Never write to Paul Kern');
});

test('amid large outputs a fold keeps to its aim, and older words stay beside a long new line', async () => {
  const { services, mara, store, past } = await marasThread();
  for (let n = 0; n < 30; n++) past(`Line ${n} ${'and so on '.repeat(40)}`);
  const folded = () => {
    fitWindow(services, store, 'run_next', 14_000);
    return services.ledger.entries(mara, 'main');
  };
  past('Read both', report, report);
  expect(shownTokens(folded())).toBeLessThanOrEqual(7000);
  past('and so on '.repeat(320), report, report, report);
  expect(JSON.stringify(folded())).toContain('Line 29 ');
});

test.each([
  ['work', 'Read them all', Array.from({ length: 60 }, () => report)],
  ['pasted words', `Read this: ${report.repeat(10)}`, []],
])('newest %s that alone take more than the room leave what people said before', async (_, newest, outputs) => {
  const { services, mara, store, past } = await marasThread();
  past('Never write to Paul Kern');
  past(newest, ...outputs);
  fitWindow(services, store, 'run_next', 4000);
  const entries = services.ledger.entries(mara, 'main');
  const said = JSON.stringify(entries);
  expect(said).toContain('Never write to Paul Kern');
  expect(said.includes('Read them all')).toBe(outputs.length > 0);
  expect(shownTokens(entries)).toBeLessThanOrEqual(4000);
});

test('a deleted line, a forgotten text and a value saved later leave the ledger', async () => {
  const { services, mara, past, items } = await marasThread();
  const { line } = past('My salary is modest');
  past('The door code is zebra-4711-quartz', 'The spare key is under the mat');
  services.ledger.mark(mara, 'main', [{ itemId: 'm3', state: 'hidden', by: 'fold', reason: '' }]);
  const stored = () =>
    JSON.stringify([services.db.all('SELECT * FROM context_items'), services.kv.list('context-wording')]);

  services.chats.removeMessage(line.id, humanId);
  expect(await forgetWords(services, 'spare key')).toBe(1);
  await services.secrets.save({ id: 'door', label: 'Door', kind: 'password', value: 'zebra-4711-quartz' });
  expect(services.ledger.original(mara, 'main', 'm3')?.text).not.toContain('zebra');
  await expect.poll(stored).not.toMatch(/salary|zebra/);
  expect(items().map(({ itemId }) => itemId)).toEqual(['a2', 'm3', 'a5']);
});

test('a part gets a copy up to the splitting run, once, and hides in it alone', async () => {
  const { services, mara, past, items } = await marasThread();
  const { runId } = past('First', report);
  past('Second');
  const fork = () => services.ledger.fork(mara, 'main', 'split:a', runId);
  expect([fork(), fork()]).toEqual([3, 0]);
  expect(recordText(services, mara, 'split:a', 10_000)).toMatch(
    /First\n\n\(me\) files\.read .*restore t2\]\n\n\(me\) Done\.$/s,
  );
  expect(recordText(services, mara, 'split:a', 0)).toContain('(2 earlier items of my record left out');
  expect(hideInCopy(services, mara, 'split:a', { hideBefore: 'a3', keep: ['m1'] })).toBe(1);
  expect(totalCost(services.ledger.entries(mara, 'split:a'))).toBeLessThan(100);
  expect(items().every(({ state }) => state === 'keep')).toBe(true);
});

test('what a service wants back with its calls stays with them, but for a secret and in condensed work', async () => {
  const { services, mara, thoughtful } = await marasThread();
  const thought = (text: string) => ({ by: 'deepseek', message: { reasoning_content: text }, chars: text.length });
  for (const text of ['First I read.', 'The door code is zebra-4711-quartz', 'x'.repeat(9000)]) {
    thoughtful(thought(text), 'Look it up', report);
  }
  const kept = (thread: string) =>
    pastMessages(services.ledger.entries(mara, thread), [{ name: 'files.read', description: '', inputSchema: {} }])
      .flatMap((message) => (message.role === 'assistant' && message.calls.length > 0 ? [message.kept] : []))
      .map((held) => String(held?.message?.reasoning_content).slice(0, 5));
  await services.secrets.save({ id: 'door', label: 'Door', kind: 'password', value: 'zebra-4711-quartz' });
  await expect.poll(() => kept('main')).toEqual(['First', 'undef', 'xxxxx']);
  services.ledger.fork(mara, 'main', 'split:a');
  expect(kept('split:a')).toEqual(kept('main'));

  const tokens = () => shownTokens(services.ledger.entries(mara, 'main'));
  const before = tokens();
  services.ledger.mark(mara, 'main', [
    { itemId: 't6', state: 'condensed', condensed: 'A report', by: 'fold', reason: '' },
  ]);
  expect(kept('main')).toEqual(['First', 'undef', 'undef']);
  expect(before - tokens()).toBeGreaterThan(4500);
  expect(await forgetWords(services, 'First I read')).toBe(2);
});

function forgetWords({ ledger }: Services, words: string) {
  const holds = (text: string) => text.includes(words);
  return ledger.forget({ isCopy: holds, mayBeCopy: holds }, (function* () {})());
}
