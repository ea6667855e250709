import type { BrowserContextOptions, Page } from 'playwright-core';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeOptions, RuntimeProcess } from '../support/runtime-process.ts';
import { newProfile, openPage } from './browser.ts';
import { FaultyLink } from './faulty-link.ts';

/** A chat in the page, as the person handles it. */
export class ChatPage {
  constructor(readonly page: Page) {}

  get field() {
    return this.page.getByRole('textbox', { name: /^Message / });
  }

  get log() {
    return this.page.getByRole('log');
  }

  async send(text: string): Promise<void> {
    await this.field.fill(text);
    await this.field.press('Enter');
  }

  /** The texts of the rows that a selector picks: ".human", ".waiting", ".agent". */
  async texts(rows: string): Promise<string[]> {
    const texts = await this.page.locator(`article${rows} .message-content`).allTextContents();
    return texts.map((text) => text.trim());
  }

  /** The person's lines that the page shows as stored. */
  settled(): Promise<string[]> {
    return this.texts('.human:not(.sending, .waiting)');
  }

  async loaded(): Promise<void> {
    await this.page.locator('[role=log][aria-busy=false]').waitFor();
  }
}

/** A company whose first run is over, so that an address without a route opens its tasks. */
export async function launchSetUpRuntime(options?: Partial<RuntimeOptions>): Promise<RuntimeProcess> {
  const runtime = await launchRuntime(options);
  await runtime.call('settings.update', { onboarding: { step: 'done' } });
  return runtime;
}

export async function firstChat(runtime: RuntimeProcess): Promise<{ chatId: string; agentId: string }> {
  const chats = await runtime.call('chats.list');
  const { id, members } = chats.find(({ settings }) => settings.direct)!;
  return { chatId: id, agentId: members.find(({ kind }) => kind === 'agent')!.memberId };
}

export async function storedBodies(runtime: RuntimeProcess, conversationId: string, by = 'human'): Promise<string[]> {
  const lines = await runtime.call('messages.list', { conversationId });
  return lines.filter(({ authorKind, kind }) => authorKind === by && kind === 'text').map(({ body }) => body);
}

/** A new company, with the chat of its first agent open. A paused agent writes nothing into it. */
export async function openFirstChat({
  paused = false,
  screen,
}: {
  paused?: boolean;
  screen?: BrowserContextOptions;
} = {}) {
  const runtime = await launchSetUpRuntime();
  const { chatId, agentId } = await firstChat(runtime);
  if (paused) await runtime.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  const profile = await newProfile(screen);
  const link = await FaultyLink.into(profile);
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile });
  const chat = new ChatPage(page);
  await chat.loaded();
  return { runtime, chatId, agentId, profile, link, page, chat };
}
