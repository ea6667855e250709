import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import { newProfile, phoneScreen } from './browser.ts';
import { ChatPage, firstChat } from './chat-page.ts';
import { pagesFor } from './feedback-pages.ts';

/** Plays the Android app: it carries the page's frames to the runtime. */
function phoneHost(token: string) {
  const socket = new WebSocket(`ws://${location.host}/ws`);
  const opened = new Promise((resolve) => (socket.onopen = resolve));
  const port = {
    onmessage: (_: { data: string }) => {},
    tell: (message: object) => port.onmessage({ data: JSON.stringify(message) }),
    async postMessage(json: string) {
      const { t, f } = JSON.parse(json);
      await opened;
      if (t === 'link') socket.send(JSON.stringify(f));
      if (t !== 'ready') return;
      socket.send(JSON.stringify({ protocol: 1, token, client: 'pwa' }));
      port.tell({ t: 'link.state', up: true });
    },
  };
  socket.onmessage = ({ data }) => port.tell({ t: 'link', f: JSON.parse(data) });
  Object.assign(globalThis, { tamselPhone: port });
}

test('in the phone app the page links through its host, and what is shared or pasted joins the draft', async () => {
  const mailbox = { publicKey: 'A'.repeat(43), project: 'tamsel-tests', apiKey: 'A'.repeat(39) };
  const runtime = await launchRuntime({ ui: pagesFor(mailbox) });
  const { chatId } = await firstChat(runtime);
  await runtime.call('ui.saveDraft', { conversationId: chatId, text: 'Look:  ' });
  const page = await (await newProfile(phoneScreen)).newPage();
  await page.addInitScript(phoneHost, runtime.token);
  await page.goto(`${runtime.url}/#/chat/${chatId}`);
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
});
