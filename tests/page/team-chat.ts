import type { BrowserContextOptions } from 'playwright-core';
import { newProfile, openPage } from './browser.ts';
import { ChatPage, launchSetUpRuntime } from './chat-page.ts';
/** A chat "Launch" with the paused agents Ann, its lead, and Anna, open in the page. Bob is not in it. */
export async function openTeamChat(screen?: BrowserContextOptions) {
  const runtime = await launchSetUpRuntime();
  const hire = async (name: string) => {
    const { id } = await runtime.call('agents.create', { name, role: 'Writer' });
    await runtime.call('agents.update', { id, patch: { status: 'paused' } });
    return id;
  };
  const [ann, anna, bob] = [await hire('Ann'), await hire('Anna'), await hire('Bob')];
  const { id: chatId } = await runtime.call('chats.create', { title: 'Launch', agentIds: [ann, anna] });
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile: await newProfile(screen) });
  const chat = new ChatPage(page);
  await chat.loaded();
  return {
    runtime,
    page,
    chat,
    chatId,
    ann,
    anna,
    bob,
    button: (name: string | RegExp) => page.getByRole('button', { name, exact: true }),
    item: (name: string) => page.locator('.menu .menu-item', { hasText: new RegExp(`^${name}`) }),
    stored: () => runtime.call('chats.get', { id: chatId }),
    lastLine: async () =>
      (await runtime.call('messages.list', { conversationId: chatId })).findLast(
        ({ authorKind }) => authorKind === 'human',
      ),
  };
}
