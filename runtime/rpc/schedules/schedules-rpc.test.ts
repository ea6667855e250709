import { expect, test, vi } from 'vitest';
import type { CallerScope } from '../../../common/rpc.ts';
import type { ScheduleSpec } from '../../../common/schedules/schedule-spec.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { testScheduler } from '../../../tests/support/test-scheduler.ts';

const hourly = { everyMs: hourMs };

async function setUp() {
  const company = await testScheduler();
  const call = <Name extends string>(verb: Name, params: object, scope?: CallerScope) =>
    callMethod(company.services, `schedules.${verb}`, params, scope);
  return { ...company, call, agent: callers.agent(company.agentId) };
}

test('the person’s pause holds against the agent and a new rule; an ended schedule is revived by one', async () => {
  const { call, agent, agentId, remind, clock, timers, woken } = await setUp();
  const { id } = remind(hourly);
  expect(await call('update', { id, active: false }, agent)).toMatchObject({ active: false, pausedBy: agentId });
  expect(await call('update', { id, active: false })).toMatchObject({ pausedBy: 'human', payload: {} });
  await call('update', { id, active: false }, agent);
  await expect(call('update', { id, active: true }, agent)).rejects.toMatchObject({ code: 'forbidden' });
  expect(await call('update', { id, spec: { ...hourly, maxRuns: 1 } })).toMatchObject({ active: false });
  await timers.pass(2.5 * hourMs);

  const resumed = await call('update', { id, active: true, title: null });
  expect([resumed.pausedBy, resumed.nextRuns]).toEqual([undefined, [clock.now() + hourMs / 2]]);
  await timers.pass(5 * hourMs);
  expect([woken.length, (await call('update', { id, active: true })).active]).toEqual([1, false]);
  expect(await call('update', { id, spec: hourly })).toMatchObject({ active: true, nextAt: clock.now() + hourMs });
});

test('a partner’s pause is signed as theirs, holds against the agent, and the owner may lift it', async () => {
  const { services, call, agent, remind } = await setUp();
  const { id } = remind(hourly);
  const partner = 'per_0123456789abcdef';
  const sitting = vi.spyOn(services.pcs, 'person').mockReturnValue(partner);
  await call('update', { id, active: false });
  expect(services.scheduler.get(id)).toMatchObject({ active: false, pausedBy: partner });
  await expect(call('update', { id, active: true }, agent)).rejects.toMatchObject({ code: 'forbidden' });
  sitting.mockRestore();
  expect(await call('update', { id, active: true })).toMatchObject({ active: true });
});

test('a planned message waits while somebody changes it, and goes out once', async () => {
  const { call, agent, post, clock, timers, posted } = await setUp();
  const mine = post(hourly, { ownerId: 'human' });
  await expect(call('update', { id: mine.id, open: true }, agent)).rejects.toThrow('Only the author');
  await call('delete', { id: mine.id });
  const planned = async (more: object = {}) => {
    const { id, runs } = post({ at: clock.now() + hourMs, catchUp: 'skip', ...more });
    await timers.pass(hourMs - minuteMs);
    await call('update', { id, open: true });
    await timers.pass(3 * minuteMs);
    return { id, runs };
  };
  const moved = await planned();
  await call('update', { id: moved.id, spec: { at: clock.now() + hourMs }, runs: moved.runs });
  await call('update', { id: moved.id, open: false });
  await timers.pass(minuteMs);
  expect(posted()).toEqual([]);
  await timers.pass(hourMs);
  expect(posted()).toHaveLength(1);

  // Left as it was, or by a page that is gone without a word.
  const left = await planned();
  await call('update', { id: left.id, open: false });
  await timers.pass(1);
  expect(posted()).toHaveLength(2);
  await planned();
  await timers.pass(5 * minuteMs);
  expect(posted()).toHaveLength(3);

  // Another PC may have sent it, or an older page have let it go.
  const again = { id: left.id, spec: { at: clock.now() + hourMs }, runs: left.runs };
  await expect(call('update', again)).rejects.toThrow('It went out meanwhile');
});

test('a text that somebody else has changed is replaced only by one who has read it', async () => {
  const { call, agent, post } = await setUp();
  const { id } = post(hourly, { ownerId: 'human', payload: { body: 'At six' } });
  for (const _ of ['lost answer', 'again']) await call('update', { id, body: 'At seven', over: 'At six' });
  await expect(call('update', { id, body: 'At eight', over: 'At six' }, agent)).rejects.toThrow('Only the author');
  await expect(call('update', { id, body: 'At eight', over: 'At six' })).rejects.toMatchObject({
    code: 'conflict',
    details: { text: 'At seven' },
  });
  expect((await call('update', { id, body: 'At eight', over: 'At seven' })).payload.body).toBe('At eight');
});

test('lists the active first, and to an agent only those unless it asks for all; deletes', async () => {
  const { call, agent, agentId, chatId, remind, post, bus } = await setUp();
  const off = remind(hourly, { title: 'off', active: false });
  remind({ everyMs: 2 * hourMs }, { title: 'late' });
  post(hourly, { title: 'soon' });
  const titles = async (params: object, scope?: CallerScope) =>
    (await call('list', params, scope)).map(({ title }) => title).join(' ');
  expect([
    await titles({}),
    await titles({ all: false }),
    await titles({ all: null }, agent),
    await titles({ all: true, ownerId: agentId }, agent),
    await titles({ conversationId: chatId }),
  ]).toEqual(['soon late off', 'soon late', 'A message late', 'late off', 'soon']);

  const removed: unknown[] = [];
  bus.on('schedule.removed', (event) => removed.push(event));
  expect([await call('delete', { id: off.id }), removed]).toEqual([{ ok: true }, [{ id: off.id }]]);
  await expect(call('delete', { id: off.id })).rejects.toMatchObject({
    code: 'not_found',
    details: { scheduleId: off.id },
  });
});

test('rewords a message step by step, and a reminder’s note', async () => {
  const { call, post, remind, agentId } = await setUp();
  const { id } = post(hourly, { payload: { body: 'Old', silent: true, ultra: true } });
  const steps: [object, string, object][] = [
    [{ mentions: [agentId, agentId] }, 'Old', { body: 'Old', silent: true, mentions: [agentId] }],
    [
      { priority: 'important', body: 'New', title: 'Kept' },
      'Kept',
      { body: 'New', priority: 'important', mentions: [agentId] },
    ],
    [{ priority: 'normal', mentions: [] }, 'New', { body: 'New', mentions: [] }],
  ];
  for (const [change, title, payload] of steps) {
    const changed = await call('update', { id, ...change });
    expect([changed.title, changed.payload]).toEqual([title, { ...payload, ultra: true }]);
  }
  const note = 'n'.repeat(70);
  expect(await call('update', { id: remind(hourly).id, body: note })).toMatchObject({
    title: `${note.slice(0, 59)}…`,
    payload: { note },
  });
});

test('moves and previews, and changes nothing when it refuses', async () => {
  const { call, post, remind, chats, scheduler, agentId, chatId, clock } = await setUp();
  const conversationId = chats.create({ title: 'Alone', agentIds: [], createdBy: 'human' }).id;
  const reminder = remind(hourly, { conversationId: chatId }).id;
  const message = post(hourly, { ownerId: agentId }).id;
  const before = scheduler.list();
  const refusals: [string, object, string][] = [
    ['update', { id: 'none' }, 'Schedule not found.'],
    ['update', { id: reminder, conversationId }, 'Only a scheduled message moves to another chat.'],
    ['update', { id: reminder, body: 'New', priority: 'silent' }, 'A reminder has only its note to change.'],
    ['update', { id: message, conversationId: 'none' }, 'Chat not found.'],
    ['update', { id: message, conversationId }, 'Its agent is not in that chat.'],
    ['update', { id: message, active: false, spec: { at: 'noon' } }, '"at" must be a time'],
    ['update', { id: message, ownerId: 'human' }, 'ownerId'],
    ['preview', {}, 'a schedule spec ({at} | {cron} | {everyMs} | {times})'],
    ['preview', { spec: hourly, count: 11 }, 'a number ≤ 10'],
    ['preview', { spec: { everyMs: 30_000 } }, '"everyMs" must be at least 60000 ms.'],
  ];
  for (const [verb, params, problem] of refusals) await expect(call(verb, params)).rejects.toThrow(problem);
  await call('update', { id: reminder, conversationId: chatId });
  expect(scheduler.list()).toEqual(before);

  expect(await call('update', { id: post(hourly).id, conversationId })).toMatchObject({ conversationId });
  expect(await call('preview', { spec: { ...hourly, maxRuns: 5 }, runs: 4 })).toEqual({
    times: [clock.now() + hourMs],
  });
});

test('a stored rule holds only what a rule knows', async () => {
  const { services, ben, chat } = await testCompany();
  const spec = { everyMs: 60_000, window: { from: '08:00', to: '18:00' } };
  const sent = { ...spec, odd: [[1]], window: { ...spec.window, odd: 1 } };
  await callMethod(services, 'messages.schedule', { conversationId: chat([ben]), body: 'Hello', spec: sent });
  expect(JSON.stringify(await callMethod(services, 'schedules.list'))).not.toContain('odd');
});

test('the page gets no reminder that ended long ago', async () => {
  const { services, ben } = await testCompany();
  const { scheduler, clock, db } = services;
  const remind = (title: string) =>
    scheduler.create({ kind: 'reminder', ownerId: ben, title, spec: { everyMs: hourMs } }).id;
  const [, paused] = [remind('Active'), remind('Paused')];
  scheduler.update(paused, { active: false }, 'human');
  const end = (id: string) => db.run('UPDATE schedules SET active = 0 WHERE id = ?', [id]);
  end(remind('Ended long ago'));
  // Those that fired on another PC: when, only their rules tell here.
  const there = (title: string, spec: ScheduleSpec) =>
    end(scheduler.create({ kind: 'reminder', ownerId: ben, title, spec }).id);
  there('Came lately', { at: clock.now() + 2 * hourMs });
  there('Came long ago', { at: clock.now() + hourMs });
  there('Went on until lately', { everyMs: hourMs, until: clock.now() + 2 * hourMs });
  clock.advance(2 * hourMs);
  end(remind('Ended lately'));
  const listed = await callMethod(services, 'schedules.list', { all: true, endedSince: clock.now() });
  const shown = ['Active', 'Came lately', 'Ended lately', 'Paused', 'Went on until lately'];
  expect(listed.map(({ title }) => title).sort()).toEqual(shown);
});

test('until a message of the person is sent, no agent reads its words', async () => {
  const { services, ben, mara, chat } = await testCompany();
  const spec = { everyMs: hourMs };
  const conversationId = chat([ben]);
  await callMethod(services, 'messages.schedule', { conversationId, body: 'You are all fired', spec });
  services.scheduler.create({ kind: 'reminder', ownerId: mara, title: 'Look', spec });
  const titles = async (...caller: [] | [CallerScope]) => {
    const listed = await callMethod(services, 'schedules.list', { all: true }, ...caller);
    return [listed.map(({ title }) => title).sort(), JSON.stringify(listed).includes('fired')];
  };
  expect(await titles()).toEqual([['Look', 'You are all fired'], true]);
  expect(await titles(callers.agent(mara))).toEqual([['A message', 'Look'], false]);
});
