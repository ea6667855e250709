import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { LiveActivity } from '../common/records/activity.ts';
import { colleagueToken } from './support/colleague.ts';
import { crashAndRestart, launchRuntime } from './support/runtime.ts';

test('a hire and its instructions, edited by hand, outlast a crash', async () => {
  const runtime = await launchRuntime();
  const page = await runtime.connect();
  await page.subscribe('org', 'system');
  const [manager] = await page.call('agents.list');
  const ida = await page.call('agents.create', { template: 'researcher', managerId: manager!.id });
  await expect.poll(() => page.heard('agent.upserted')).toEqual([ida]);

  writeFileSync(join(runtime.data, 'agents', ida.id, 'SYSTEM.md'), 'By hand.\n');
  await expect.poll(() => page.heard('agentCore.changed')).toContainEqual({ agentId: ida.id });

  const again = await crashAndRestart(runtime);
  expect(await again.call('agents.org')).toEqual([{ agent: manager, reports: [{ agent: ida, reports: [] }] }]);
  expect(await again.call('agents.instructions', { id: ida.id })).toEqual({ text: 'By hand.' });
});

test("a colleague's token opens the company until their access is ended, which also cuts their connection", async () => {
  const runtime = await launchRuntime();
  const { id } = await runtime.call('people.save', { name: 'Pia', scopes: { spaces: 'all' } });
  const token = colleagueToken(runtime, id);

  const pia = await runtime.connect({ token });
  expect(await pia.call('people.list')).toMatchObject([{ id: 'owner' }, { id: 'human', name: 'Pia' }]);
  await runtime.call('people.revoke', { id });
  await pia.closed;
  await expect(runtime.call('people.list', {}, token)).rejects.toThrow();
  expect(runtime.problems()).toEqual([]);
});

/** The first agent and its report Ida. */
async function team() {
  const runtime = await launchRuntime();
  const page = await runtime.connect();
  const manager = (await page.call('agents.list'))[0]!.id;
  const { id: ida } = await page.call('agents.create', { name: 'Ida', managerId: manager });
  return {
    runtime,
    page,
    manager,
    ida,
    give: async (to: string, title: string) => (await page.call('tasks.create', { to, title })).id,
    idasRuns: () => page.call('agents.runs', { id: ida }),
  };
}

test('open work shows with the activity, and Resume looks in on it at once', async () => {
  const { page, ida, give, idasRuns } = await team();
  await page.subscribe('org');
  await give(ida, 'Find a venue');
  const open = [{ agentId: ida, open: 1, nextLookAt: expect.any(Number) }];
  await expect.poll(() => page.heard('agent.activity')).toContainEqual({ active: [], open });

  for (const status of ['paused', 'idle']) await page.call('agents.update', { id: ida, patch: { status } });
  await expect.poll(idasRuns).toMatchObject([{ origin: { source: 'check-in' } }, { trigger: 'task' }]);
});

test('archiving an agent at work stops its turn and hands the task to its manager', async () => {
  const { runtime, page, manager, ida, give, idasRuns } = await team();
  const id = await give(ida, 'Find a venue [[hang:search]]');
  await expect.poll(() => page.call('agents.activity')).toMatchObject([{ taskId: id, note: 'search' }]);

  await page.call('agents.archive', { id: ida });
  await expect.poll(idasRuns).toMatchObject([{ status: 'interrupted' }]);
  expect(await page.call('tasks.get', { id })).toMatchObject({ assigneeId: manager, status: 'open' });
  expect(runtime.problems()).toEqual([]);
});

test("a member follows only their own chat's turn, and on leaving hands back their work", async () => {
  const { runtime, page, manager, ida, give } = await team();
  const { id: piaId } = await page.call('people.save', { name: 'Pia', scopes: { spaces: 'all' } });
  const pia = await runtime.connect({ token: colleagueToken(runtime, piaId) });
  const chore = await give(piaId, 'Order chairs');
  const givenOn = await give(ida, 'Sign the lease');
  await page.call('tasks.give', { id: givenOn, to: piaId });
  await expect.poll(() => page.call('agents.activity')).toEqual([]);

  await pia.subscribe('org');
  const chat = await pia.call('chats.direct', { memberId: ida });
  const closed = await page.call('chats.direct', { memberId: manager });
  await pia.call('messages.send', { conversationId: chat.id, body: '[[hang:search]]' });
  await page.call('messages.send', { conversationId: closed.id, body: '[[hang:private]]' });
  const notesIn = (active: LiveActivity[] = []) => active.map(({ note }) => note).sort();
  await expect.poll(async () => notesIn(await page.call('agents.activity'))).toEqual(['private', 'search']);
  await expect
    .poll(() => notesIn(pia.heard<{ active: LiveActivity[] }>('agent.activity').at(-1)?.active))
    .toEqual(['', 'search']);
  expect(notesIn(await pia.call('agents.activity'))).toEqual(['', 'search']);

  await page.call('people.revoke', { id: piaId });
  for (const id of [chore, givenOn])
    await expect.poll(() => page.call('tasks.get', { id })).toMatchObject({ status: 'open', assigneeKind: 'human' });
  expect(runtime.problems()).toEqual([]);
});
