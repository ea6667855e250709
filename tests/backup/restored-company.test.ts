import { readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { seriousProblems, smallTouchTargets } from '../page/accessibility.ts';
import { newProfile, openPage } from '../page/browser.ts';
import { firstChat, launchSetUpRuntime } from '../page/chat-page.ts';
import { finger, mouse } from '../page/hands.ts';
import { writeFiles } from '../support/folder-files.ts';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';

const password = 'correct-horse-battery-9';

/** A company with something of every kind that a person would miss. */
async function busyCompany() {
  const runtime = await launchSetUpRuntime();
  const { chatId, agentId } = await firstChat(runtime);
  await runtime.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  await runtime.call('secrets.save', { id: 'bank', label: 'Bank', kind: 'password', value: password });
  const dataBase64 = Buffer.from('The tenant pays on the first day.').toString('base64');
  const { id: fileId } = await runtime.call('files.upload', { name: 'lease.txt', dataBase64 });
  await runtime.call('messages.send', { conversationId: chatId, body: 'The lease', attachments: [{ fileId }] });
  await runtime.call('tasks.create', { title: 'Sign the lease', to: 'me' });
  writeFiles(runtime.data, {
    'memory/company/rent.md': '---\ntitle: Rent\nkind: fact\n---\n\nDue on the first.\n',
    [`agents/${agentId}/notes/plan.md`]: `Log in with ${password}.`,
    'workspace/skills/billing/SKILL.md': '---\nname: billing\ndescription: Bills.\n---\nBill weekly.\n',
  });
  symlinkSync('/usr/bin/env', join(runtime.data, 'agents', agentId, 'env'));
  symlinkSync('notes/plan.md', join(runtime.data, 'agents', agentId, 'plan'));
  return { runtime, chatId, agentId, fileId };
}

/** What the person finds in the company. */
async function contentOf(
  runtime: RuntimeProcess,
  { chatId, agentId, fileId }: Record<'chatId' | 'agentId' | 'fileId', string>,
) {
  const folder = join(runtime.data, 'agents', agentId);
  return {
    chats: (await runtime.call('chats.list')).map(({ id, title, members }) => ({ id, title, members: members.length })),
    lines: await runtime.call('messages.list', { conversationId: chatId }),
    found: (await runtime.call('chats.search', { text: 'lease' })).map(({ message }) => message.id),
    tasks: (await runtime.call('tasks.list')).map(({ id, title, status }) => ({ id, title, status })),
    file: await runtime.call('files.read', { id: fileId }),
    notes: (await runtime.call('knowledge.list')).items.map(({ id, body }) => ({ id, body })),
    agents: await runtime.call('agents.list'),
    secrets: await runtime.call('secrets.list'),
    skills: (await runtime.call('skills.list')).map(({ name }) => name),
    settings: await runtime.call('settings.get'),
    agentFolder: readdirSync(folder, { recursive: true }).sort(),
    plan: readFileSync(join(folder, 'plan'), 'utf8'),
  };
}

test.each([mouse, finger])('by $by, a company is backed up, changed, restored, and as it was', async (hand) => {
  const { runtime, ...ids } = await busyCompany();
  const before = await contentOf(runtime, ids);
  const open = async (runtime: RuntimeProcess) =>
    openPage(runtime, { route: '/settings/about', profile: await newProfile(hand.screen) });
  const page = await open(runtime);
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await hand.press(button('Back up'));
  await page.getByText(/^Saved /).waitFor();

  const { chatId, agentId } = ids;
  await runtime.call('messages.send', { conversationId: chatId, body: 'Said later' });
  for (const { id } of before.tasks) await runtime.call('tasks.delete', { id });
  await runtime.call('settings.update', { preferences: { theme: 'dark' } });
  for (const lost of ['memory/company/rent.md', `agents/${agentId}/notes`, 'workspace/skills/billing', 'blobs']) {
    rmSync(join(runtime.data, lost), { recursive: true });
  }
  writeFiles(runtime.data, { 'theme.css': ':root { --own: 1; }' });

  const backup = join(runtime.data, 'backups', readdirSync(join(runtime.data, 'backups'))[0]!);
  await page.getByRole('textbox', { name: 'Backup folder' }).fill(backup);
  await hand.press(button('Restore'));
  await hand.press(page.getByRole('dialog').getByRole('button', { name: 'Restore' }));
  await page.getByText(`Ready: ${backup}`).waitFor();
  expect([...(await seriousProblems(page)), ...(hand === finger ? await smallTouchTargets(page) : [])]).toEqual([]);

  await runtime.stop();
  const restored = await launchRuntime({ data: runtime.data });
  expect(restored.problems()).toEqual([]);
  expect(await contentOf(restored, ids)).toEqual(before);
  expect(readdirSync(runtime.data)).not.toContain('theme.css');
  const after = await open(restored);
  await after.getByText(/^Restored .* from /).waitFor();

  const undo = async () => {
    await hand.press(after.getByRole('button', { name: 'Undo last restore' }));
    await hand.press(after.getByRole('dialog').getByRole('button', { name: 'Restore' }));
    await after.getByText(/^Ready: /).waitFor();
  };
  await undo();
  expect(await seriousProblems(after)).toEqual([]);
  await hand.press(after.getByRole('button', { name: 'Cancel' }));
  await after.getByText(/^Restored .* from /).waitFor();
  expect((await restored.call('system.restoreStatus')).staged).toBeUndefined();
  await undo();

  const exported = await restored.call('agents.export', { id: agentId });
  const text = Buffer.from((await restored.call('files.read', { id: exported.id })).dataBase64, 'base64').toString();
  expect(text).toContain('Log in with secret://bank.');
  expect(text).not.toContain(password);

  await restored.stop();
  const wentBack = await launchRuntime({ data: runtime.data });
  // The company that comes back had lost its stored file.
  expect(wentBack.problems()).toMatchObject([{ msg: 'restore: the backup lacks stored files' }]);
  expect(readdirSync(runtime.data)).toContain('theme.css');
  expect(await wentBack.call('tasks.list')).toEqual([]);
  expect((await wentBack.call('messages.list', { conversationId: chatId })).at(-1)?.body).toBe('Said later');

  // What the first restore replaced is the company again, so only what was replaced by that is left.
  const replaced = () => readdirSync(runtime.data).filter((name) => name.startsWith('before-restore-'));
  await expect.poll(replaced).toHaveLength(1);
  const last = await open(wentBack);
  await hand.press(last.getByRole('button', { name: 'Delete the data from before' }));
  await last.getByText('You can then no longer undo the last restore.').waitFor();
  await hand.press(last.getByRole('dialog').getByRole('button', { name: 'Delete' }));
  await expect.poll(replaced).toEqual([]);
  await last.getByRole('button', { name: 'Undo last restore' }).waitFor({ state: 'detached' });
});
