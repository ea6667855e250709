import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import { ChatPage, firstChat, launchSetUpRuntime } from './chat-page.ts';
import { pagesFor } from './feedback-pages.ts';
import { PhoneApp, redDot } from './phone-app.ts';

test('in the phone app the page links through its host, and what is shared or pasted joins the draft', async () => {
  const mailbox = { publicKey: 'A'.repeat(43), project: 'tamsel-tests', apiKey: 'A'.repeat(39) };
  const runtime = await launchRuntime({ ui: pagesFor(mailbox) });
  const { chatId } = await firstChat(runtime);
  await runtime.call('ui.saveDraft', { conversationId: chatId, text: 'Look:  ' });
  const { page } = await PhoneApp.open(runtime, `/chat/${chatId}`);
  const chat = new ChatPage(page);
  await chat.loaded();

  await page.evaluate(`tamselPhone.tell({ t: 'share', text: ' a link ', files: 250 })`);
  await page.getByText('Pick a chat for 100 files').waitFor();
  await page.evaluate((id) => (location.hash = `/chat/${id}`), chatId);
  await page.getByText('Attach 100 files here').waitFor();
  expect(await chat.field.inputValue()).toBe('Look:\n\na link');

  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Attach', exact: true }).tap();
  expect((await chooser).isMultiple()).toBe(true);
  await page.getByText('Attach 100 files here').waitFor({ state: 'detached' });

  await chat.field.tap();
  const paste = (mime: string, name: string) =>
    page.evaluate(`tamselPhone.tell({ t: 'paste', data: btoa('<svg/>'), mime: '${mime}', name: '${name}' })`);
  await paste('text/plain', 'no-picture.txt');
  await paste('IMAGE/svg+xml', 'some/folder/drawing.svg');
  await expect
    .poll(async () => (await runtime.call('ui.state')).draftFiles?.[chatId]?.map(({ name }) => name))
    .toEqual(['drawing.svg']);

  await page.evaluate(`location.hash = '/settings/general'`);
  const audio = page.getByRole('switch', { name: 'Include phone audio' });
  await page.evaluate(`tamselPhone.tell({ t: 'phoneAudio', on: true, available: true })`);
  await expect.poll(() => audio.isChecked()).toBe(true);
  await page.evaluate(`tamselPhone.tell({ t: 'crash', text: 'It fell over.' })`);
  await page.getByRole('checkbox', { name: 'Crash report attached' }).waitFor();
  expect(await page.locator('.feedback-stage img').getAttribute('src')).toBe(redDot);
});

test('the phone app’s companies stand in the profile menu, and it gets their colours and faces', async () => {
  const runtime = await launchSetUpRuntime();
  const { id } = await runtime.call('files.upload', {
    name: 'me.png',
    mime: 'image/png',
    dataBase64: redDot.slice(22),
  });
  await runtime.call('settings.update', { profile: { name: 'Anna', company: 'Company 3', avatarFileId: id } });
  const phone = await PhoneApp.open(runtime);
  const { page } = phone;
  await page.locator('.chat-row').first().waitFor();
  await expect.poll(async () => (await phone.posted('card')).at(-1)).toMatchObject({ name: 'First company' });
  expect((await phone.posted('card')).at(-1)?.avatar).toMatch(/^data:image\/jpeg;base64,/);
  const colours = async () => (await phone.posted('colors')).map(({ top, bottom }) => [top, bottom]);
  await expect.poll(async () => (await colours()).at(-1)).toEqual(['rgb(243, 243, 243)', 'rgb(243, 243, 243)']);
  await page.emulateMedia({ colorScheme: 'dark' });
  await expect.poll(async () => (await colours()).at(-1)).not.toEqual(['rgb(243, 243, 243)', 'rgb(243, 243, 243)']);

  const others = Array.from({ length: 60 }, (_, n) => ({ id: `c${n}`, name: n ? ` Firm ${n} ` : '', avatar: redDot }));
  await phone.tell({
    t: 'companies',
    list: [{ name: 'no id' }, { id: 'own', name: 'Acme', current: true }, ...others],
  });
  await phone.tell({ t: 'status', connected: true, online: 2, total: 3 });
  await page.getByRole('button', { name: 'Profile' }).tap();
  await page.getByText('Acme · 2 of 3 PCs online').waitFor();
  const companies = page.getByRole('menuitemcheckbox');
  expect(await companies.count()).toBe(49);
  await page.getByRole('menuitemcheckbox', { name: 'Firm 1', exact: true }).tap();
  expect(await phone.posted('switch')).toEqual([{ t: 'switch', id: 'c1' }]);

  await phone.link(false);
  await phone.tell({ t: 'status', connected: false, floor: 'app', floorPc: 'Anna’s laptop', floorApp: '0.3.1' });
  await page.getByText('This app is older than Anna’s laptop (Tamsel 0.3.1) – update it').waitFor();
});

test('the phone’s app serves the frames of mini-apps', async () => {
  const runtime = await launchSetUpRuntime();
  const { chatId } = await firstChat(runtime);
  const phone = await PhoneApp.open(runtime, `/chat/${chatId}`);
  await phone.page.route('**/sandbox/frame/*', async (request) => {
    const [{ html, policy } = {}] = await phone.posted('frame');
    const headers = { 'content-type': 'text/html', 'content-security-policy': String(policy) };
    await request.fulfill({ body: String(html), headers });
  });
  await runtime.call('messages.send', { conversationId: chatId, body: '[[app:Greeting|<h1>Good morning</h1>]]' });
  const app = phone.page.frameLocator('.mini-app iframe');
  await app.getByRole('heading', { name: 'Good morning' }).waitFor();
});

test('no page of settings on a phone takes it for the PC', async () => {
  const runtime = await launchSetUpRuntime();
  const { deviceName } = await runtime.call('system.info');
  const { page } = await PhoneApp.open(runtime, '/settings/security');
  await page.getByRole('heading', { name: `Your PC “${deviceName}”` }).waitFor();
  for (const name of 'general models calls secrets security ai apps skills devices about'.split(' ')) {
    await page.evaluate((hash) => void (location.hash = hash), `#/settings/${name}`);
    await page.locator('main .group').first().waitFor();
    await expect.poll(() => page.locator('main :is(.spinner, .loading):visible').count()).toBe(0);
    expect(await page.locator('main').innerText(), name).not.toMatch(/this (PC|computer)/i);
  }
});
