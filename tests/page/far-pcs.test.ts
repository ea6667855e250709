import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { ownPcs } from '../devices/two-pcs.ts';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { openPage } from './browser.ts';
import { ChatPage, firstChat } from './chat-page.ts';
import { redDot } from './phone-app.ts';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

test('work on the person’s other PC shows here with its PC, and Stop reaches it', async () => {
  const [home, laptop] = await ownPcs();
  const { id: pc } = (await home.call('devices.list')).find(({ self }) => !self)!;
  const { id: here } = (await laptop.call('devices.list')).find(({ self }) => !self)!;
  const { chatId, agentId } = await firstChat(home);
  const { name } = await home.call('agents.update', { id: agentId, patch: { deviceId: pc } });
  const agentOn = async (of: RuntimeProcess) => (await of.call('agents.list')).find(({ id }) => id === agentId);
  await expect.poll(() => agentOn(laptop)).toMatchObject({ name });
  const page = await openPage(home, { route: `/chat/${chatId}` });
  await home.call('messages.send', { conversationId: chatId, body: '[[hang:shell]]' });
  const line = page.getByRole('status', { name: 'Working now' });
  await line.getByText('on Laptop').waitFor();
  await button(page, `Open what ${name} does`).click();
  await line.getByText('This runs on Laptop; its steps are there.').waitFor();
  await button(page, `Stop ${name}`).click();
  await expect.poll(() => laptop.call('agents.activity')).toEqual([]);
  await line.waitFor({ state: 'detached' });

  await page.evaluate((id) => (location.hash = `/team/${id}/work`), agentId);
  await page.getByRole('heading', { name: /^Activity log on (this|your) PC/ }).waitFor();
  await page.evaluate((id) => (location.hash = `/team/${id}`), agentId);
  const choice = page.getByRole('combobox', { name: /PC .* runs on/ });
  await choice.waitFor();
  await choice.click();
  await page.getByRole('option', { name: /^This PC/ }).click();
  await expect.poll(async () => (await agentOn(home))?.deviceId).toBe(undefined);
  await expect.poll(async () => (await agentOn(laptop))?.deviceId).toBe(here);
});

test('a Stop holds on all of the person’s PCs, and one that was off stops as it comes back', async () => {
  const [home, laptop] = await ownPcs();
  const { id: agentId } = await laptop.call('agents.create', { name: 'Mara' });
  const { id: conversationId } = await laptop.call('chats.direct', { memberId: agentId });
  await laptop.call('messages.send', { conversationId, body: '[[hang:shell]]' });
  await expect.poll(() => laptop.call('agents.activity')).toMatchObject([{ agentId }]);
  const chats = async () => (await home.call('chats.list')).map(({ id }) => id);
  await expect.poll(chats).toContain(conversationId);
  const page = await openPage(home, { route: `/chat/${conversationId}` });
  const notice = (text: string) => page.locator('[data-notice] > span').getByText(text, { exact: true }).waitFor();
  await page.getByRole('status', { name: 'Working now' }).getByText('on Laptop').waitFor();
  await page.keyboard.press('Control+k');
  const palette = page.getByRole('dialog');
  await palette.getByRole('combobox').fill('stop all agent');
  await palette.getByText('Stop all agent work').click();
  await notice('Agent work stopped');
  const stopped = { stopped: true, working: false, stoppedFrom: expect.any(String) };
  await expect.poll(() => laptop.call('work.state')).toMatchObject(stopped);
  await button(page, 'Resume').click();
  await expect.poll(() => laptop.call('work.state')).toMatchObject({ stopped: false });

  await laptop.stop('SIGKILL');
  await expect
    .poll(async () => (await home.call('devices.list')).some(({ status }) => status === 'offline'))
    .toBe(true);
  expect(await home.call('work.stop')).toMatchObject({ stopped: true, unreached: ['Laptop'] });
  await notice('Agent work stopped. Not reached yet: Laptop');
  const again = await launchRuntime({ data: laptop.data, peer: 'lan' });
  await notice('Agent work stopped');
  expect(await again.call('work.state')).toMatchObject(stopped);
});

test('the chat says where an agent works whose PC is gone, and when it goes on here; what it was writing is no longer alive', async () => {
  const [home, laptop] = await ownPcs({ env: { OSTREL_FAKE_PACE_MS: '3000' } });
  const { id: pc } = (await home.call('devices.list')).find(({ self }) => !self)!;
  const { chatId, agentId } = await firstChat(home);
  await home.call('agents.update', { id: agentId, patch: { deviceId: pc } });
  const page = await openPage(home, { route: `/chat/${chatId}` });
  await home.call('messages.send', { conversationId: chatId, body: 'When is the meeting?' });
  await page.getByRole('img', { name: 'Still writing' }).waitFor();
  await laptop.stop('SIGKILL');
  await page.getByText('On Laptop, which cannot be reached · goes on here in 3 minutes').waitFor();
  await page.getByText('Unfinished – Laptop cannot be reached').waitFor();
});

test('whoever removes a PC reads which files agents made there alone, and can copy them first', async () => {
  const [home, laptop] = await ownPcs();
  mkdirSync(join(laptop.data, 'workspace', 'plans'), { recursive: true });
  writeFileSync(join(laptop.data, 'workspace', 'plans', 'summer.md'), 'To the sea');
  const page = await openPage(home, { route: '/settings/devices' });
  await button(page, 'More for Laptop').click();
  await page.getByRole('menuitem', { name: 'Remove' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByText('plans/summer.md').waitFor();
  await button(page, 'Copy here first').click();
  await button(page, '1 of 1 copied').waitFor();
  await dialog.getByRole('button', { name: 'Remove', exact: true }).click();
  await expect.poll(async () => (await home.call('devices.list')).map(({ name }) => name)).not.toContain('Laptop');
});

test('a file opened on another PC is read and saved there, and both PCs show the same place of it', async () => {
  const [home, laptop] = await ownPcs();
  const { id: device } = (await home.call('devices.list')).find(({ self }) => !self)!;
  writeFileSync(join(laptop.data, 'workspace', 'For agents.md'), 'Hello');
  const path = join(tempFolder(), 'plan.txt');
  writeFileSync(path, Array.from({ length: 400 }, (_, n) => `line ${n}`).join('\n'));
  const tabs = (panel: string, more = {}) => [{ id: `${panel}:${path}`, panel, path, ...more }];
  await home.call('tabs.set', { spaces: { global: { tabs: tabs('file') } } });
  await laptop.call('tabs.set', { spaces: { global: { tabs: tabs('file') } } });
  const [here, there] = [await openPage(home), await openPage(laptop)];
  for (const page of [here, there]) await button(page, 'Side pane').click();
  await button(here, 'Browser menu').click();
  await here.getByRole('menuitem', { name: 'Open on' }).click();
  await here.getByRole('menuitemcheckbox', { name: 'Laptop' }).click();
  await expect
    .poll(async () => (await home.call('tabs.get')).spaces.global?.tabs[0]?.device, { timeout: 20_000 })
    .toBe(device);

  const text = here.getByRole('textbox', { name: 'File text' });
  const other = there.getByRole('textbox', { name: 'File text' });
  await expect.poll(() => text.inputValue()).toContain('line 399');
  const topOf = (field: typeof text) => field.evaluate((box) => box.scrollTop / (box.scrollHeight - box.clientHeight));
  await text.hover();
  await here.mouse.wheel(0, 3000);
  await expect.poll(() => topOf(text)).toBeGreaterThan(0.3);
  await expect.poll(async () => Math.abs((await topOf(other)) - (await topOf(text)))).toBeLessThan(0.01);

  await text.fill('From home');
  await text.press('Control+s');
  await expect.poll(() => readFileSync(path, 'utf8')).toBe('From home');
  await expect.poll(() => other.inputValue()).toBe('From home');

  await laptop.stop('SIGKILL');
  await text.fill('Saved late');
  await text.press('Control+s');
  await here.getByText('Laptop is offline. It is saved there once that PC is back').waitFor();
  await launchRuntime({ data: laptop.data, peer: 'lan', env: laptop.env });
  await expect.poll(() => readFileSync(path, 'utf8'), { timeout: 40_000 }).toBe('Saved late');

  await button(here, 'New tab').click();
  await button(here, 'Files on Laptop').click();
  await here.getByRole('list', { name: 'Folder' }).getByText('For agents.md').waitFor();
});

test('an agent hears at which PC the person sits, and its links lead to the PC where it wrote them', async () => {
  const [home, laptop] = await ownPcs();
  const { id: pc } = (await home.call('devices.list')).find(({ self }) => !self)!;
  const { chatId, agentId } = await firstChat(home);
  await home.call('agents.update', { id: agentId, patch: { deviceId: pc } });
  const agentOn = async (of: RuntimeProcess) => (await of.call('agents.list')).find(({ id }) => id === agentId);
  await expect.poll(() => agentOn(laptop)).toBeDefined();
  const path = join(tempFolder(), 'plan.txt');
  writeFileSync(path, 'Mia');
  const page = await openPage(home, { route: `/chat/${chatId}` });
  const chat = new ChatPage(page);
  await chat.loaded();
  await chat.send(`Put file://${path} into my Documents.`);
  await page.locator('article.agent').getByText('not the one I work on').waitFor();

  await home.call('agents.update', { id: agentId, patch: { deviceId: null } });
  await expect.poll(async () => (await agentOn(home))?.deviceId).toBe(undefined);
  await page.locator('article.agent [data-path]').last().click();
  const tabs = async () => Object.values((await home.call('tabs.get')).spaces).flatMap((space) => space?.tabs ?? []);
  await expect.poll(tabs).toMatchObject([{ path, device: pc }]);
  await expect.poll(() => page.getByRole('textbox', { name: 'File text' }).inputValue()).toBe('Mia');
});

test('a picture on another PC is shown here', async () => {
  const [home, laptop] = await ownPcs();
  const { id: device } = (await home.call('devices.list')).find(({ self }) => !self)!;
  const path = join(tempFolder(), 'dot.png');
  writeFileSync(path, Buffer.from(redDot.split(',')[1] ?? '', 'base64'));
  const tab = { id: `media@${device}:${path}`, panel: 'media', path, device };
  await home.call('tabs.set', { spaces: { global: { shown: tab.id, tabs: [tab] } } });
  const page = await openPage(home);
  await button(page, 'Side pane').click();
  const picture = page.getByRole('img', { name: 'dot.png' });
  await picture.waitFor();
  await expect.poll(() => picture.evaluate((img: HTMLImageElement) => img.naturalWidth)).toBe(5);
  const { id } = await home.call('files.uploadPath', { path, device });
  for (const pc of [home, laptop]) expect(await pc.call('files.get', { id })).toMatchObject({ name: 'dot.png' });
});

test('the devices page says what a PC lacks that is away', async () => {
  const [home, laptop] = await ownPcs();
  await home.call('chats.create', { title: 'Before', agentIds: [] });
  await expect.poll(async () => (await laptop.call('chats.list')).map(({ title }) => title)).toContain('Before');
  await laptop.stop();
  await home.call('chats.create', { title: 'Meanwhile', agentIds: [] });
  const page = await openPage(home, { route: '/settings/devices' });
  // The browser that this page runs in keeps no records, so it is never behind.
  await page.getByText(/^PC · Dana · Not reachable .* · Up to \d+ changes? behind$/).waitFor();
  expect(await page.getByText(/ behind$/).count()).toBe(1);
});
