import { expect, test } from 'vitest';
import type { SideTabs } from '../../../common/records/side-tabs.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { callers } from '../../../tests/support/call-method.ts';
import { addColleague } from '../../../tests/support/colleague.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { topicOf } from '../../server/rpc/events/topics.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { addBrowserDevice } from '../../storage/devices/add-browser-device.ts';
import { TasksRepo } from '../../tasks/store/tasks-repo.ts';
import { callSeatOf } from './caller-seat.ts';
import { eventDataForColleague, eventVisibleToColleague } from './colleague-events.ts';

async function company() {
  const all = await testCompany();
  const { services, mara, chat } = all;
  const pia = addColleague(services, { name: 'Pia', scopes: { spaces: [] } });
  const [own, closed] = [chat([mara], { people: [pia.id] }), chat([mara])];
  const sent = (event: string, data: unknown) =>
    eventVisibleToColleague(services, pia.scope, topicOf(event, data), event, data)
      ? eventDataForColleague(services, pia.scope, event, data)
      : undefined;
  return { ...all, pia, own, closed, sent };
}

test('which events reach a member', async () => {
  const { services, mara, theo, pia, own, closed, say, sent } = await company();
  const line = say(own, 'Hello');
  const [held, owners] = [sampleTask('held', { assigneeKind: 'human', assigneeId: pia.id }), sampleTask('owners')];
  for (const task of [held, owners]) new TasksRepo(services.db).insert(task);
  const cases: [event: string, data: unknown, reaches: boolean][] = [
    ['message.created', line, true],
    ['message.updated', { ...line, createdAt: line.createdAt - 1 }, false],
    ['message.removed', { id: line.id, conversationId: own }, true],
    ['message.removed', { id: line.id, conversationId: closed }, false],
    ['external.mention', { conversationId: own }, false],
    ['conversation.upserted', services.chats.summary(closed), false],
    ['task.upserted', held, true],
    ['task.upserted', owners, false],
    ['schedule.upserted', { id: 'sch_1' }, false],
    ['agent.upserted', services.agents.get(mara), true],
    ['agent.upserted', services.agents.get(theo), false],
    ['space.upserted', { id: 'sp_other' }, false],
    ['agentCore.changed', { agentId: mara }, false],
    ['settings.updated', services.settings.get(), false],
    ['notify', { title: 'For the owner' }, false],
    ['run.upserted', { agentId: mara }, false],
  ];
  expect(cases.map(([event, data]) => [event, data, sent(event, data) !== undefined])).toEqual(cases);
});

test('a member learns of work and tabs only in their own chats', async () => {
  const { mara, theo, pia, own, closed, sent } = await company();
  const turn = { agentId: mara, runId: 'run_1', startedAt: 1 };
  const busy = { ...turn, note: 'Reading', taskId: 'task_1' };
  const split = { id: 'spl_1', groupId: 'sgr_1', idx: 1, of: 2, title: 'Read' };
  const active = [
    { ...busy, conversationId: closed },
    { ...busy, conversationId: closed, chats: [own, closed] },
    { ...busy, split, conversationId: own },
    { ...busy, split, conversationId: closed },
    { ...busy, agentId: theo, conversationId: closed },
  ];
  expect(sent('agent.activity', { active, open: [{ agentId: theo }] })).toEqual({
    active: [
      { ...turn, note: '' },
      { ...turn, note: '', chats: [own] },
      { ...turn, note: '', split: { ...split, title: '' }, conversationId: own, chats: [own] },
    ],
  });

  const pane = { shown: 'bank', tabs: [{ id: 'bank' }, { id: 'shop', panel: 'remote' }] };
  const mine = { tabs: [{ id: 'mine' }] };
  const spaces = { [`person:${pia.id}`]: mine, global: pane, [`chat:${own}`]: pane, [`chat:${closed}`]: pane };
  expect(sent('tabs.changed', { device: 'pc', spaces })).toEqual({
    device: 'pc',
    spaces: { global: mine, [`chat:${own}`]: { tabs: [{ id: 'shop', panel: 'remote' }] } },
  });
  // A page on the owner's laptop, beside a chat with Pia.
  const page = {
    id: 'r',
    panel: 'remote',
    device: 'laptop',
    tab: 'web-a',
    url: 'https://clinic.example/',
    title: 'Clinic',
  };
  const beside = (given: object[]) => {
    const all = { [`person:${pia.id}`]: { tabs: given }, [`chat:${own}`]: { tabs: [page] } };
    return (sent('tabs.changed', { device: 'pc', spaces: all }) as SideTabs).spaces[`chat:${own}`]?.tabs;
  };
  expect(beside([])).toEqual([{ ...page, url: '', title: '' }]);
  expect(beside([{ ...page }])).toEqual([page]);
});

test("only the owner's window and devices have a seat in calls", async () => {
  const { services, mara, pia } = await company();
  const seat = (scope: CallerScope) => callSeatOf({ scope, services } as unknown as RpcContext);
  addBrowserDevice(services.db, { deviceId: callers.phone.deviceId, name: ' My\u0007 phone\n', at: 1 });
  expect(seat(callers.phone)).toEqual({ key: callers.phone.deviceId, name: 'My phone', personId: 'user:1' });
  expect(seat(callers.window)).toMatchObject({ key: 'pc', personId: 'user:1' });
  for (const scope of [callers.script, callers.agent(mara), pia.scope])
    expect(() => seat(scope)).toThrow('Calls are open to');
});
