import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { pcm16Bytes } from '../../common/sound/pcm.ts';
import { LiveService } from '../../fakes/live-voice/live-service.ts';
import { LiveVoice } from '../../fakes/live-voice/live-voice.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { openPage } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime } from './chat-page.ts';
import { keepTrack, say, silence, speakingProfile, voice } from './microphone.ts';
import { providerPage } from './provider-page.ts';
import { hearBoth } from './talking-over.ts';

/** The person calls, speaks, and later speaks over the answer. */
async function call(provider: { baseUrl: string; close(): void }, engine: 'gpt-live' | 'gpt-realtime') {
  onTestFinished(() => provider.close());
  const runtime = await launchSetUpRuntime();
  await runtime.call('settings.update', { routing: { allowPaidFallback: true }, voice: { realtime: 'auto', engine } });
  await runtime.call('accounts.add', { provider: 'openai', baseUrl: `${provider.baseUrl}/v1`, apiKey: 'made-up-key' });
  const { chatId, agentId } = await firstChat(runtime);
  await runtime.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  say(silence(1), voice(1), silence(3), voice(2));
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile: await speakingProfile() });
  await page.evaluate(hearBoth);
  await page.evaluate(keepTrack);
  await new ChatPage(page).loaded();
  await page.getByRole('button', { name: 'Call', exact: true }).click();
  return { runtime, chatId, page };
}

/** What was said in the call. */
async function spoken(runtime: RuntimeProcess, conversationId: string): Promise<string[]> {
  const lines = await runtime.call('messages.list', { conversationId });
  return lines.filter(({ kind }) => kind === 'text').map(({ body }) => body);
}

/** The voice spoke for two seconds, and for less than half a second together with the person. */
async function expectTalkedOver(page: Page): Promise<void> {
  await page.getByText('Listening').waitFor();
  const { heardMs, overlapMs } = await page.evaluate(() => talkedOver());
  expect(heardMs).toBeGreaterThan(1500);
  expect(overlapMs).toBeLessThan(500);
}

test('a voice over the runtime answers, falls silent when the person speaks over it, and ends with the page', async () => {
  const provider = await LiveVoice.start({
    hear: () => 'How many people work here?',
    reply: () => 'One, two, three, four, five, six, seven, eight, nine, ten.',
    speak: (_, rate) => pcm16Bytes(Float32Array.from({ length: 10 * rate }, (_, at) => 0.3 * Math.sin(at / 10))),
  });
  const { runtime, chatId, page } = await call(provider, 'gpt-realtime');
  await page.getByText('Speaking').waitFor();
  await expectTalkedOver(page);
  const [asked, answer = ''] = await spoken(runtime, chatId);
  expect(asked).toBe('How many people work here?');
  // What nobody heard stands nowhere.
  expect(answer).toMatch(/^One, two.*…$/);

  const [caller] = provider.callers;
  await page.close();
  await expect.poll(() => caller?.socket.readyState, { timeout: 5000 }).toBe(WebSocket.CLOSED);
});

test('a voice straight from its provider does the same, and closes the microphone when the person hangs up', async () => {
  const provider = await LiveService.start();
  const farEnd = await providerPage(provider);
  const { runtime, chatId, page } = await call(provider, 'gpt-live');
  await farEnd.hears(true);
  await farEnd.hears(false);
  provider.tell({ type: 'session.input_transcript.delta', event_id: '1', delta: 'How many people work here?' });
  await page.waitForTimeout(300);
  await farEnd.speak(true);
  provider.tell({ type: 'session.output_transcript.delta', event_id: '2', delta: 'One, two, three, four.' });
  await page.getByText('Speaking').waitFor();
  await expectTalkedOver(page);
  await expect.poll(() => spoken(runtime, chatId)).toEqual(['How many people work here?', 'One, two, three, four.']);

  await page.getByRole('button', { name: 'End voice' }).click();
  await expect.poll(() => provider.calls[0]?.lines.size, { timeout: 5000 }).toBe(0);
  // The one in which the window reads aloud.
  await expect.poll(() => page.evaluate('stillOpen()')).toEqual(['a graph running']);
});
