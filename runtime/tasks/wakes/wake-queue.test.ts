import { expect, test } from 'vitest';
import type { Origin } from '../../../common/origin.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { ownersWords } from '../../visibility/whose-words.ts';
import type { Wake, WakeReason } from './wake.ts';
import { fnv64Base36 } from './wake-ids.ts';
import type { WakeChange } from './wake-queue.ts';
import type { WakeReturn } from './wake-returns.ts';

const agentId = 'ag_ada00001';
const own = { agentId, wokenBy: ownersWords };
const idsOf = (wakes: Wake[]) => wakes.map(({ id }) => id);

async function setUp() {
  const services = await testServices();
  const changes: WakeChange[] = [];
  services.wakes.onChange(() => {
    throw new Error('A broken listener.');
  });
  services.wakes.onChange((change) => changes.push(change));
  return { ...services, changes, now: services.clock.now() };
}

test('ids are made with the standard hash, as linked PCs make them', () => {
  expect(fnv64Base36('abc')).toBe('3ij4032qvzk23');
});

test('wakes with one key become one, which keeps the most urgent of each', async () => {
  const { wakes, now } = await setUp();
  const base = { ...own, coalesceKey: 'k' };
  wakes.wake({ ...base, reason: 'retry', note: 'One.', dueAt: now + 50, conversationId: 'first' });
  wakes.wake({ ...base, reason: 'message', note: 'Two.', dueAt: now + 10.4, conversationId: 'second', taskId: 't' });
  wakes.wake({ ...base, reason: 'answer', note: 'One.', dueAt: now + 90 });
  expect(wakes.list(agentId)).toMatchObject([
    { reason: 'message', note: 'One.\n\nTwo.', dueAt: now + 10, conversationId: 'first', taskId: 't', attempts: 0 },
  ]);
});

test('notes that come together say at least what each is about, and how many were left out', async () => {
  const { wakes } = await setUp();
  const results = Array.from({ length: 80 }, (_, n) => `To-do ${n} is done. ${'x'.repeat(1200)}`);
  const noteAfter = (count: number) => {
    const taskId = `t${count}`;
    for (const note of results.slice(0, count))
      wakes.wake({ ...own, taskId, coalesceKey: taskId, reason: 'child', note });
    return wakes.list(agentId).find((wake) => wake.taskId === taskId)?.note ?? '';
  };
  const named = (note: string) => note.match(/To-do \d+ is done/g)?.length ?? 0;
  expect(noteAfter(6)).toBe(results.slice(0, 6).join('\n\n'));
  expect(named(noteAfter(20))).toBe(20);
  const many = noteAfter(80);
  expect(many.length).toBeLessThan(13_000);
  expect(Number(/^\[… (\d+) earlier notes left out: tasks\.list/.exec(many)?.[1]) + named(many)).toBe(80);
});

test('without a key the reason, chat, task and source tell wakes apart', async () => {
  const { wakes } = await setUp();
  const origin = { source: 'quiet', label: 'Quiet' };
  wakes.wake({ ...own, reason: 'schedule' });
  wakes.wake({ ...own, reason: 'schedule', origin });
  wakes.wake({ ...own, reason: 'message', conversationId: 'c', origin });
  wakes.wake({ ...own, reason: 'message', conversationId: 'c' });
  expect(wakes.pending()).toBe(3);
  expect(['schedule::', 'schedule:::quiet', 'message:c:'].every((key) => wakes.hasKey(agentId, key))).toBe(true);
});

test('work on different mail never joins, and an unreadable mail part permits nothing', async () => {
  const { wakes, db } = await setUp();
  const newMail = { source: 'app:mail', label: 'New mail in Inbox' };
  const known: Origin = { ...newMail, mailProvenance: { appId: 'mail', messageIds: ['INBOX/1/7'] } };
  for (const origin of [known, newMail, known, undefined])
    wakes.wake({ ...own, reason: 'event', coalesceKey: 'k', origin });
  const mailIds = () => wakes.list(agentId).map(({ origin }) => origin?.mailProvenance?.messageIds);

  wakes.release(idsOf(wakes.claim(agentId)), 'failed');
  expect(mailIds()).toEqual([['INBOX/1/7'], [], undefined]);
  db.run("UPDATE wakes SET mail_origin = '{', source_label = 'Mail' WHERE mail_origin IS NOT NULL");
  expect(mailIds()).toEqual([[], [], undefined]);
  expect([wakes.cancelKey(agentId, 'k'), wakes.pending(), wakes.cancelKey(agentId, 'k')]).toEqual([true, 0, false]);
});

test('a claim takes what is due once; released, it joins the wake that came meanwhile', async () => {
  const { wakes, clock, now, changes } = await setUp();
  const base = { ...own, reason: 'task', taskId: 't' } as const;
  wakes.wake({ ...base, note: 'Old.\n\nMy last turn stalled. I continue.' });
  wakes.wake({ ...own, reason: 'review', dueAt: now + 1000 });
  const [waitingId] = idsOf(wakes.list(agentId));

  const claimed = wakes.claim(agentId);
  expect(claimed).toMatchObject([{ id: expect.stringMatching(/^wk_c\w{13}\.\w{17}$/), claimedAt: now, attempts: 1 }]);
  expect(wakes.claim(agentId)).toEqual([]);
  wakes.done([waitingId!]);
  wakes.wake({ ...base, note: 'New.', dueAt: now + 70 });

  const retry = 'My last turn on "X" hit a limit. I start again.';
  wakes.release([...idsOf(claimed), 'gone'], 'failed', { dueAt: now + 60, note: retry });
  expect(wakes.list(agentId)[0]).toEqual({
    ...base,
    id: waitingId,
    coalesceKey: 'task::t',
    note: `Old.\n\n${retry}\n\nNew.`,
    dueAt: now + 60,
    createdAt: now,
    attempts: 1,
  });
  expect(changes.at(-1)).toEqual({ agentId, dueAt: now + 60 });

  clock.advance(60);
  wakes.release(idsOf(wakes.claim(agentId)), 'outage');
  expect(wakes.list(agentId)[0]).toMatchObject({ dueAt: now + 60, attempts: 1 });
});

test('cancelling spares claimed wakes, which a restart brings back due and counted', async () => {
  const { wakes, clock, now, changes } = await setUp();
  wakes.wake({ ...own, reason: 'task', taskId: 't', dueAt: now + 500 });
  clock.advance(500);
  wakes.claim(agentId);
  clock.advance(-500);
  for (const id of ['b', agentId]) {
    wakes.wake({ ...own, agentId: id, reason: 'retry', taskId: 't' });
    wakes.wake({ ...own, agentId: id, reason: 'child', taskId: 't', dueAt: now + 10 });
    wakes.wake({ ...own, agentId: id, reason: 'message', conversationId: 'c', dueAt: now + 20 });
  }
  expect([wakes.dueAgents(), wakes.dueBetween(now, now + 9), wakes.nextDueAfter(now)]).toEqual([
    [agentId, 'b'],
    [],
    now + 10,
  ]);

  changes.length = 0;
  wakes.cancelTask('t', ['retry', 'task']);
  wakes.cancel('b', { conversationId: 'c' });
  wakes.cancel('b', { conversationId: 'c' });
  wakes.cancel(agentId);
  expect([wakes.pending(agentId), wakes.list('b')[0]?.reason, wakes.pending('b')]).toEqual([0, 'child', 1]);
  expect(wakes.reconcile()).toBe(1);
  expect(wakes.list(agentId)).toMatchObject([{ reason: 'task', dueAt: now, attempts: 1 }]);
  expect(changes).toHaveLength(4);
});

test.each<[string, WakeReason, WakeReturn[], number, boolean]>([
  ['nobody gets to', 'schedule', ['untouched'], 5, false],
  ['fails between outages', 'schedule', ['failed', 'outage'], 9, false],
  ['gets on now and then', 'schedule', ['untouched', 'untouched', 'begun'], 40, true],
  ['no fault of its own holds up', 'schedule', ['outage', 'shutdown', 'sleep', 'moved', 'rest'], 40, true],
  ['a person waits for', 'manual', ['untouched'], 5, true],
])('a routine or order that %s', async (_, reason, ways, times, isKept) => {
  const { wakes, now, changes } = await setUp();
  const order = { ...own, reason, coalesceKey: 'k', note: 'Water the plants.' };
  wakes.wake(order);
  for (let nth = 0; nth < times; nth++) {
    const claimed = wakes.claim(agentId);
    expect(claimed).toHaveLength(1);
    // It is due once more meanwhile.
    wakes.wake(order);
    wakes.release(idsOf(claimed), ways[nth % ways.length]!);
  }
  const isStuck = times < 40;
  expect(changes.filter(({ stuck }) => stuck)).toHaveLength(isStuck ? 1 : 0);
  expect(wakes.list(agentId).map(({ dueAt }) => dueAt > now)).toEqual(isKept ? [isStuck] : []);
  wakes.wake({ ...order, note: 'Please!' });
  expect(wakes.claim(agentId)).toHaveLength(1);
});

test('a release that fails halfway loses nothing and tells nobody', async () => {
  const { wakes, db, changes } = await setUp();
  wakes.wake({ ...own, reason: 'manual' });
  const claimed = wakes.claim(agentId);
  db.exec("CREATE TRIGGER full BEFORE INSERT ON wakes BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  expect(() => wakes.release(idsOf(claimed), 'failed')).toThrow('disk full');
  expect(() => wakes.reconcile()).toThrow('disk full');
  expect(wakes.list(agentId)).toEqual(claimed);
  expect(changes).toHaveLength(1);
});
