import type { BrowserContextOptions } from 'playwright-core';
import { talkToModel } from '../support/talk-to-model.ts';
import { newProfile, openPage } from './browser.ts';
import { ChatPage } from './chat-page.ts';

export const fence = (info: string, body: string) => `\`\`\`${info}\n${body}\n\`\`\`\n\n`;
export const uiFences = (...blocks: object[]) => blocks.map((block) => fence('ui', JSON.stringify(block))).join('');

/** The first chat in the page, with the test playing its agent's model. */
export async function openScriptedChat(screen?: BrowserContextOptions, makeProfile = newProfile) {
  const company = await talkToModel();
  const { runtime, chatId, model, say } = company;
  await runtime.call('settings.update', { onboarding: { step: 'done' } });
  const profile = await makeProfile(screen);
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile });
  const chat = new ChatPage(page);
  await chat.loaded();
  return {
    ...company,
    profile,
    page,
    chat,
    button: (name: string | RegExp) => chat.log.getByRole('button', { name, exact: true }),
    async agentWrites(text: string): Promise<void> {
      model.reply(text);
      await say('Go on.');
    },
    /** All that the model was told so far. */
    told: () => model.requests.map(({ input }) => input).join('\n'),
  };
}
