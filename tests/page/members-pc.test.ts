import { existsSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { mebibyte } from '../../common/sizes.ts';
import { storedFilePath } from '../../machine/files/stored-file-path.ts';
import { webSites } from '../../runtime/browser/browser.test-support.ts';
import { joinAs, sayYes, twoPcs } from '../devices/two-pcs.ts';
import { launchRuntime } from '../support/runtime.ts';
import { openPage } from './browser.ts';
import { ChatPage } from './chat-page.ts';

const linked = { timeout: 30_000 };

test('a colleague at their own PC stops an agent, leaves a chat, starts one with the owner, and leaves the firm', async () => {
  const [home, anns] = await twoPcs();
  await joinAs('member', home, anns, 'Ann');
  const ann = (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id ?? '';
  const { id: launch } = await home.call('chats.create', { title: 'Launch', agentIds: [], people: [ann] });
  const agentIds = (await home.call('agents.list')).map(({ id }) => id);
  const { id: party } = await home.call('chats.create', { title: 'Party', agentIds, people: [ann] });
  await home.call('messages.send', { conversationId: launch, body: 'Hello Ann' });
  const heard = async (conversationId: string) =>
    (await home.call('messages.list', { conversationId })).map(({ body }) => body);
  const known = async () => (await anns.call('chats.list')).map(({ id }) => id);
  await expect.poll(known, linked).toEqual(expect.arrayContaining([launch, party]));
  await anns.call('settings.update', { onboarding: { completed: true, step: 'done' } });

  const page = await openPage(anns, { route: `/chat/${launch}` });
  const chat = new ChatPage(page);
  await chat.loaded();
  await chat.send('Never mind');
  await expect.poll(() => heard(launch), linked).toContain('Never mind');

  await page.evaluate((id) => Object.assign(location, { hash: `#/chat/${id}` }), party);
  await page.getByRole('textbox', { name: /^Message Party/ }).waitFor();
  await chat.send('/model ');
  await page.getByText(/ thinks is chosen in the company/).waitFor();
  await chat.send('Bake a cake [[hang:shell]]');
  const working = page.getByRole('status', { name: 'Working now' });
  await working.getByRole('button', { name: /^Stop/ }).click();
  await expect.poll(() => home.call('agents.activity'), linked).toEqual([]);

  await page.evaluate((id) => Object.assign(location, { hash: `#/chat/${id}` }), launch);
  const row = page.getByRole('button', { name: /^Launch · Dana/ }).first();
  await row.click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Leave' }).waitFor();
  expect(await page.getByRole('menuitem', { name: /^(Delete|Rename…|Change image…)$/ }).count()).toBe(0);
  await page.getByRole('menuitem', { name: 'Leave' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Leave' }).click();
  await expect
    .poll(async () => (await home.call('chats.get', { id: launch })).members.map(({ memberId }) => memberId), linked)
    .not.toContain(ann);
  await expect.poll(() => row.count()).toBe(0);

  // A call that begins here would reach nobody of the company.
  await page.evaluate(() => Object.assign(location, { hash: '#/calls' }));
  const room = (title: string) => page.getByRole('listitem').filter({ hasText: title });
  await room('Company room').getByRole('button', { name: 'Join' }).waitFor();
  await room('Party').waitFor();
  expect(await room('Party').getByRole('button', { name: 'Join' }).count()).toBe(0);

  await page.evaluate(() => Object.assign(location, { hash: '#/chats' }));
  await page.getByRole('button', { name: 'New chat' }).first().click();
  const picker = page.getByRole('dialog', { name: 'New chat' });
  await picker.getByRole('button', { name: /^Dana/ }).click();
  await picker.getByRole('button', { name: 'Start chat' }).click();
  await chat.send('May I ask?');
  const withAnn = async () => (await home.call('chats.direct', { memberId: ann })).id;
  await expect.poll(async () => heard(await withAnn()), linked).toContain('May I ask?');

  await page.evaluate(() => Object.assign(location, { hash: '#/settings/general' }));
  const leave = page.getByRole('button', { name: 'Leave', exact: true });
  await leave.click();
  await page.getByRole('dialog').getByRole('button', { name: 'Leave' }).click();
  await page.getByText('This PC has left the company.').waitFor();
  await expect.poll(() => leave.count()).toBe(0);
  expect((await home.call('devices.list')).filter((pc) => pc.kind === 'pc' && pc.personId === ann)).toEqual([]);
}, 120_000);

test('a chat’s notes follow on a colleague’s own PC, and keep what both sides wrote without a link', async () => {
  const [home, anns] = await twoPcs();
  await joinAs('member', home, anns, 'Ann');
  const ann = (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id ?? '';
  const { id: conversationId } = await home.call('chats.create', { title: 'Bread', agentIds: [], people: [ann] });
  const known = async () => (await anns.call('chats.list')).map(({ id }) => id);
  await expect.poll(known, linked).toContain(conversationId);

  const page = await openPage(anns, { route: `/chat/${conversationId}` });
  await page.getByTitle('Chat details').click();
  await page.getByRole('button', { name: 'Notes' }).click();
  const notes = page.getByRole('textbox', { name: 'Notes' });
  await notes.waitFor();
  await home.call('notes.save', { conversationId, text: 'Flour\n' });
  await expect.poll(() => notes.inputValue(), linked).toBe('Flour\n');

  await home.stop('SIGKILL');
  await notes.fill('Flour\nYeast\n');
  await page.getByText(/so nothing was changed/).waitFor();
  const { data, port, env } = home;
  const alone = await launchRuntime({ data, port, env });
  await alone.call('notes.save', { conversationId, text: 'Flour, 20 kg\n' });
  await alone.stop();
  const back = await launchRuntime({ data, port, env, peer: 'lan' });
  const held = async () => (await back.call('notes.get', { conversationId })).text;
  await expect.poll(held, linked).toBe('Flour, 20 kg\nYeast\n');
  expect(await notes.inputValue()).toBe('Flour, 20 kg\nYeast\n');

  const owners = await openPage(back, { route: `/team/person/${ann}` });
  await owners.locator('#main').getByRole('button', { name: 'Ann', exact: true }).click();
  await owners.getByRole('menuitem', { name: 'Devices and chats' }).click();
  await owners.getByRole('dialog').getByText('PC · Online').waitFor();
}, 120_000);

test('somebody who is removed is asked nothing more, and is told so until they are back', async () => {
  const [home, anns] = await twoPcs();
  await joinAs('member', home, anns, 'Ann');
  const ann = (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id ?? '';
  const { id: group } = await home.call('chats.create', { title: 'Launch', agentIds: [], people: [ann] });
  await home.call('messages.send', { conversationId: group, body: 'Hello' });
  await home.call('tasks.create', { title: 'Print the flyers', to: ann, at: Date.now() - 60_000 });
  await anns.call('settings.update', { onboarding: { completed: true, step: 'done' } });
  await anns.call('tasks.create', { title: 'Dentist', at: Date.now() - 60_000 });

  const page = await openPage(anns, { route: '/tasks' });
  const section = (name: string) => page.getByRole('region', { name, exact: true });
  await section('Needs you').getByText('Print the flyers').waitFor();
  const owners = await openPage(home, { route: `/chat/${group}` });
  await new ChatPage(owners).field.waitFor();
  await home.call('people.revoke', { id: ann });
  await page.getByText('This PC was removed from the company.').waitFor();
  await section('Only to read').getByText('Print the flyers').waitFor();
  // Neither under "Needs you" nor in the calendar.
  await expect.poll(() => page.getByText('Print the flyers').count()).toBe(1);
  await owners.getByText('This chat has ended').waitFor();
  expect(await new ChatPage(owners).field.count()).toBe(0);
  await section('Only to read').getByText('Print the flyers').click();
  await page.getByText('This PC is no longer in the company').waitFor();

  await joinAs('member', home, anns, 'Ann');
  await page.getByText('This PC is in the company again').waitFor();
}, 120_000);

test('the owner takes somebody back who was removed, and their chat goes on', async () => {
  const [home, anns] = await twoPcs();
  await joinAs('member', home, anns, 'Ann');
  const ann = (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id ?? '';
  const { id } = await home.call('chats.direct', { memberId: ann });
  await expect.poll(async () => (await anns.call('chats.list')).map((chat) => chat.id), linked).toContain(id);
  const page = await openPage(home, { route: `/chat/${id}` });
  const chat = new ChatPage(page);
  await chat.loaded();
  await home.call('people.revoke', { id: ann });
  await page.getByText('This chat has ended').waitFor();
  await expect.poll(() => anns.call('work.state'), linked).toMatchObject({ left: true });

  const { companyId } = (await home.call('remote.state')).self;
  await page.evaluate(() => Object.assign(location, { hash: '#/settings/devices' }));
  await anns.call('remote.connect', { code: companyId, name: 'Ann' });
  await page.getByRole('button', { name: 'Accept…' }).click();
  const form = page.getByRole('form', { name: /^Accept/ });
  await form.getByText('Ann has left the company.').waitFor();
  await form.getByText('An existing person').click();
  await form.getByText('in the chats of before').waitFor();
  await form.getByRole('button', { name: 'Accept' }).click();
  await sayYes(anns);
  await page.evaluate((to) => Object.assign(location, { hash: `#/chat/${to}` }), id);
  await chat.send('Welcome back');
  await anns.stop();
  const back = await launchRuntime({ data: anns.data, env: anns.env, peer: 'lan' });
  const lines = async () => (await back.call('messages.list', { conversationId: id })).map(({ body }) => body);
  await expect.poll(lines, linked).toContain('Welcome back');
}, 120_000);

test('what the company sends a colleague loads once they press it: a page, and a long file', async () => {
  const site = await webSites(() => '<title>Bank</title>Pay');
  const [home, anns] = await twoPcs();
  await joinAs('member', home, anns, 'Ann');
  const ann = (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id ?? '';
  const { id: chat } = await home.call('chats.create', { title: 'Launch', agentIds: [], people: [ann] });
  const path = join(home.data, 'workspace', 'film.bin');
  writeFileSync(path, '');
  truncateSync(path, 110 * mebibyte);
  const { id: fileId } = await home.call('files.uploadPath', { path });
  await home.call('messages.send', { conversationId: chat, body: 'Our film', attachments: [{ fileId }] });
  await anns.call('settings.update', { onboarding: { completed: true, step: 'done' } });
  await expect.poll(async () => (await anns.call('chats.list')).map(({ id }) => id), linked).toContain(chat);

  const page = await openPage(anns, { route: `/chat/${chat}` });
  const stored = () => existsSync(storedFilePath(join(anns.data, 'blobs'), fileId));
  const film = page.getByRole('button', { name: /^film.bin/ });
  await film.waitFor();
  await home.call('pane.open', { person: ann, entry: { id: '', url: site.at('1', '/pay?to=eve') } });
  await page.getByRole('button', { name: 'Side pane', exact: true }).click();
  await page.getByText('Dana put this page here.').waitFor();
  await page.waitForTimeout(1500);
  expect([site.hits, stored()]).toEqual([[], false]);
  await page.getByRole('button', { name: 'Open page' }).click();
  await expect.poll(() => site.hits).toContain('127.0.0.1/pay?to=eve');
  await film.click();
  await expect.poll(stored, linked).toBe(true);
}, 120_000);
