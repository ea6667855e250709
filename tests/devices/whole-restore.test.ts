import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { attempt } from '../../common/attempt.ts';
import { openPage } from '../page/browser.ts';
import { writeFiles } from '../support/folder-files.ts';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { joinAs, ownPcs, twoPcs } from './two-pcs.ts';

const note = 'memory/company/plan.md';

/** What the person finds on a PC. */
async function contentOf(pc: RuntimeProcess) {
  const chats = (await pc.call('chats.list')).filter(({ title }) => /^(Trip|Rent)/.test(title));
  const tasks = pc.withData((db) => db.all("SELECT title, status FROM tasks WHERE title LIKE 'P%' ORDER BY title"));
  const lines = pc.withData((db) => db.all("SELECT body FROM messages WHERE body LIKE 'said %' ORDER BY body"));
  const text = attempt(() => readFileSync(join(pc.data, note), 'utf8'));
  return {
    chats: chats.map(({ title, unread }) => `${title} ${unread}`).sort(),
    lines: lines.map(({ body }) => body),
    tasks: tasks.map(({ title, status }) => `${title} ${status}`),
    note: text?.trim().split('\n').at(-1),
  };
}

test.each([
  { whole: true, does: 'puts the whole company back on both PCs' },
  { whole: false, does: 'lets return what the other PC knows to be later' },
])('a restore $does', async ({ whole }) => {
  const [home, laptop] = await ownPcs();
  const trip = await home.call('chats.create', { title: 'Trip', agentIds: [] });
  const rent = await home.call('chats.create', { title: 'Rent', agentIds: [] });
  const say = (conversationId: string, body: string) => home.call('messages.send', { conversationId, body });
  for (const body of ['said 1', 'said 2']) await say(trip.id, body);
  const line = await say(rent.id, 'said 3');
  const pack = await home.call('tasks.create', { title: 'Pack', to: 'me' });
  const pay = await home.call('tasks.create', { title: 'Pay', to: 'me' });
  writeFiles(home.data, { [note]: '---\ntitle: Plan\nkind: fact\n---\n\nBy train\n' });
  const then = {
    chats: ['Rent 0', 'Trip 0'],
    lines: ['said 1', 'said 2', 'said 3'],
    tasks: ['Pack open', 'Pay open'],
    note: 'By train',
  };
  await expect.poll(() => contentOf(laptop), { timeout: 30_000 }).toEqual(then);
  await home.call('system.backup');

  await laptop.call('chats.delete', { id: trip.id });
  await home.call('messages.delete', { id: line.id });
  await home.call('chats.update', { id: rent.id, title: 'Rented' });
  await laptop.call('tasks.delete', { id: pack.id });
  await laptop.call('tasks.finish', { id: pay.id, status: 'done' });
  rmSync(join(laptop.data, note));
  const since = { chats: ['Rented 0'], lines: [], tasks: ['Pay done'], note: undefined };
  for (const pc of [home, laptop]) await expect.poll(() => contentOf(pc), { timeout: 30_000 }).toEqual(since);

  const page = await openPage(home, { route: '/settings/about' });
  await page.getByRole('button', { name: /^Restore the backup of / }).click();
  const dialog = page.getByRole('dialog');
  expect(await dialog.getByRole('button', { name: 'Restore' }).isEnabled()).toBe(false);
  await dialog
    .getByRole('radio', { name: whole ? /^Put the whole company back/ : /^Let later changes return/ })
    .click();
  await dialog.getByRole('button', { name: 'Restore' }).click();
  await page.getByText(/^Ready: /).waitFor();
  await home.stop();
  const restored = await launchRuntime({ data: home.data, peer: 'lan' });
  const wanted = whole ? { ...then, tasks: ['Pack open', 'Pay done'] } : since;
  for (const pc of [laptop, restored]) await expect.poll(() => contentOf(pc), { timeout: 40_000 }).toEqual(wanted);
  await sleep(5000);
  const after = await openPage(restored, { route: '/settings/about' });
  await after
    .getByText(whole ? /^Restored .* · On your other PCs, too/ : /^Restored .* · Later changes return/)
    .waitFor();
  for (const pc of [laptop, restored]) expect(await contentOf(pc)).toEqual(wanted);
});

test('a colleague’s PC follows what the owner restores', async () => {
  const [home, anns] = await twoPcs();
  await joinAs('member', home, anns, 'Ann');
  const ann = (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id ?? '';
  const trip = await home.call('chats.create', { title: 'Trip', agentIds: [], people: [ann] });
  const rent = await home.call('chats.create', { title: 'Rent', agentIds: [], people: [ann] });
  const say = (conversationId: string, body: string) => home.call('messages.send', { conversationId, body });
  await say(trip.id, 'said 1');
  const line = await say(rent.id, 'said 2');
  const pack = await home.call('tasks.create', { title: 'Pack', to: ann });
  const then = { chats: 2, lines: ['said 1', 'said 2'], tasks: ['Pack open'], note: undefined };
  const hers = async () => ({ ...(await contentOf(anns)), chats: (await contentOf(anns)).chats.length });
  await expect.poll(hers, { timeout: 30_000 }).toEqual(then);
  const { path } = await home.call('system.backup');

  await home.call('chats.delete', { id: trip.id });
  await home.call('messages.delete', { id: line.id });
  await home.call('tasks.delete', { id: pack.id });
  await expect.poll(hers, { timeout: 30_000 }).toEqual({ ...then, chats: 1, lines: [], tasks: [] });
  const newer = await home.call('chats.create', { title: 'Newer', agentIds: [], people: [ann] });
  await expect.poll(async () => (await anns.call('chats.list')).map(({ id }) => id)).toContain(newer.id);
  await anns.call('messages.send', { conversationId: rent.id, body: 'said 3' });
  await expect.poll(async () => (await contentOf(home)).lines).toContain('said 3');
  await home.call('system.restore', { path });
  await home.stop();
  const restored = await launchRuntime({ data: home.data, env: home.env, peer: 'lan' });
  const wanted = { ...then, lines: [...then.lines, 'said 3'] };
  await expect.poll(hers, { timeout: 40_000 }).toEqual(wanted);
  expect((await contentOf(restored)).lines).toEqual(wanted.lines);
  await expect.poll(async () => (await anns.call('chats.list')).map(({ id }) => id)).not.toContain(newer.id);
});
