import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { BrowserContext } from 'playwright-core';
import { linkableFolder } from '../support/temp-folder.ts';
import { newProfile, openPage } from './browser.ts';
import { ChatPage, launchSetUpRuntime } from './chat-page.ts';
import { FaultyLink } from './faulty-link.ts';

/** A chat of the person and Max, open in the page, and a folder with these files. */
export async function openChatWithFiles(files: Record<string, string | Buffer>, given?: BrowserContext) {
  const runtime = await launchSetUpRuntime();
  const folder = linkableFolder();
  const pathOf = (name: string) => join(folder, name);
  function write(name: string, content: string | Buffer): void {
    mkdirSync(dirname(pathOf(name)), { recursive: true });
    writeFileSync(pathOf(name), content);
  }
  for (const [name, content] of Object.entries(files)) write(name, content);
  const { id: personId } = await runtime.call('people.save', { name: 'Max', scopes: { spaces: 'all' } });
  const { id: chatId } = await runtime.call('chats.create', { title: 'Launch', agentIds: [], people: [personId] });
  const profile = given ?? (await newProfile());
  const link = await FaultyLink.into(profile);
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile });
  const chat = new ChatPage(page);
  await chat.loaded();
  const pane = page.getByRole('tabpanel');
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
  return {
    runtime,
    personId,
    chatId,
    page,
    link,
    chat,
    pane,
    button,
    pathOf,
    write,
    read: (name: string) => readFileSync(pathOf(name), 'utf8'),
    editor: pane.getByRole('textbox', { name: 'File text' }),
    says: (text: string | RegExp) => pane.getByText(text).first().waitFor(),
    /** By a link to it in a new message. */
    async open(name: string): Promise<void> {
      await runtime.call('messages.send', { conversationId: chatId, body: `See \`${pathOf(name)}\`` });
      await chat.log
        .locator(`[data-path="${pathOf(name)}"]`)
        .last()
        .click();
    },
    async attach(name: string, mime: string, content: Buffer): Promise<void> {
      const file = await runtime.call('files.upload', { name, mime, dataBase64: content.toString('base64') });
      await runtime.call('messages.send', { conversationId: chatId, body: '', attachments: [{ fileId: file.id }] });
    },
  };
}
