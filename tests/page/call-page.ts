import type { BrowserContext } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { letHear } from '../support/speech-models.ts';
import { openPage } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime } from './chat-page.ts';
import { keepTrack, speakingProfile } from './microphone.ts';

interface PageOptions {
  /** Made with `speakingProfile`. */
  profile?: BrowserContext;
  /** Runs in the page first. */
  script?: string;
}

/** A chat whose page can call it, with a paid voice of this provider. */
export async function callablePage(
  provider: { baseUrl: string; close(): void },
  engine: string,
  { profile: given, script = '' }: PageOptions = {},
) {
  onTestFinished(() => provider.close());
  const runtime = await launchSetUpRuntime();
  await letHear(runtime);
  await runtime.call('settings.update', { routing: { allowPaidFallback: true }, voice: { realtime: 'auto', engine } });
  await runtime.call('accounts.add', { provider: 'openai', baseUrl: `${provider.baseUrl}/v1`, apiKey: 'made-up-key' });
  const { chatId, agentId } = await firstChat(runtime);
  await runtime.call('agents.update', { id: agentId, patch: { status: 'paused' } });

  const profile = given ?? (await speakingProfile());
  // Nothing has downloaded the models that hear when somebody has finished.
  await profile.route('**/turn/*.onnx', (request) => request.fulfill({ body: '' }));
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile });
  await page.evaluate(script);
  await page.evaluate(keepTrack);
  await new ChatPage(page).loaded();
  return {
    runtime,
    chatId,
    page,
    hangUp: page.getByRole('button', { name: 'End voice' }),
    async call() {
      await page.getByRole('button', { name: 'Call', exact: true }).click();
      const sheet = page.getByRole('dialog');
      await sheet.getByRole('button', { name: /^Call / }).click();
    },
    /** The bodies of the lines of this kind. */
    async lines(kind: 'text' | 'status') {
      const all = await runtime.call('messages.list', { conversationId: chatId });
      return all.filter((line) => line.kind === kind).map(({ body }) => body);
    },
    calls: async () => (await runtime.call('calls.live')).calls.map(({ state }) => state),
    hasMicrophone: async () => (await page.evaluate<string[]>('stillOpen()')).includes('a microphone'),
  };
}
