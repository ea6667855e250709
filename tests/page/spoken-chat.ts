import type { BrowserContextOptions } from 'playwright-core';
import { expect } from 'vitest';
import { transcriptionProvider, transcriptions } from '../../runtime/media/hearing/hearing.test-support.ts';
import { openPage } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime } from './chat-page.ts';
import { FaultyLink } from './faulty-link.ts';
import { say, speakingProfile, voice } from './microphone.ts';

/** A company with a paid transcription service, and a chat whose agent writes nothing. */
export async function hearingRuntime() {
  const runtime = await launchSetUpRuntime({ fake: false });
  const provider = await transcriptionProvider();
  await runtime.call('settings.update', { routing: { allowPaidFallback: true } });
  await runtime.call('accounts.add', { provider: 'compatible', baseUrl: provider.baseUrl, apiKey: provider.key });
  const sttUse = async () => (await runtime.call('models.uses')).find(({ use }) => use === 'stt');
  await expect.poll(sttUse).toMatchObject({ kind: 'model', state: 'ready' });
  const { chatId, agentId } = await firstChat(runtime);
  await runtime.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  return { runtime, provider, chatId };
}

/** A chat whose page can be spoken to, and a paid transcription service that says what it heard. */
export async function speaking(screen?: BrowserContextOptions) {
  const { runtime, provider, chatId } = await hearingRuntime();
  const profile = await speakingProfile(screen);
  const link = await FaultyLink.into(profile);
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile });
  const chat = new ChatPage(page);
  await chat.loaded();
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
  return {
    runtime,
    provider,
    chatId,
    link,
    page,
    chat,
    button,
    text: () => chat.field.inputValue(),
    hears: (...texts: string[]) => provider.answer(transcriptions, ...texts.map((text) => ({ json: { text } }))),
    /** Speaks for so long, and goes on recording. */
    async speak(seconds: number) {
      say(voice(seconds));
      await button('Dictate').click();
      await button('Stop dictation').waitFor();
      await page.waitForTimeout(seconds * 1000);
    },
    lines: async () =>
      (await runtime.call('messages.list', { conversationId: chatId })).filter(
        ({ authorKind }) => authorKind === 'human',
      ),
  };
}
