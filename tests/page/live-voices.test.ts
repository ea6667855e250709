import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { pcm16Bytes } from '../../common/sound/pcm.ts';
import { LiveService } from '../../fakes/live-voice/live-service.ts';
import { LiveVoice, type Mind } from '../../fakes/live-voice/live-voice.ts';
import { openPage } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime } from './chat-page.ts';
import { keepTrack, say, silence, speakingProfile, voice } from './microphone.ts';
import { hearBoth } from './talking-over.ts';

const question = 'How many people work here?';
const answer = 'One, two, three, four, five, six, seven, eight, nine, ten.';

/** Takes ten seconds for its one answer. */
function slowMind(): Partial<Mind> {
  const [questions, answers] = [[question, 'And who is away?'], [answer]];
  return {
    hear: () => questions.shift() ?? '',
    reply: () => answers.shift(),
    speak: (_, rate) => pcm16Bytes(Float32Array.from({ length: 10 * rate }, (_, at) => 0.3 * Math.sin(at / 10))),
  };
}

async function overRuntime() {
  const provider = await LiveVoice.start(slowMind());
  const isOpen = () => provider.callers.some(({ socket }) => socket.readyState === WebSocket.OPEN);
  return { provider, isOpen, heard: /^One, two.*…$/ };
}

async function straight() {
  const provider = await LiveService.start(slowMind());
  return { provider, isOpen: () => provider.calls.some(({ lines }) => lines.size > 0), heard: /^One, two/ };
}

test.each([
  { engine: 'gpt-realtime', from: 'over the runtime', end: 'hangs up', open: overRuntime },
  { engine: 'gpt-live', from: 'straight from its provider', end: 'closes the page', open: straight },
])('a voice $from answers, lets the person speak over it, and ends when they $end', async ({ engine, end, open }) => {
  const { provider, isOpen, heard } = await open();
  onTestFinished(() => provider.close());
  const runtime = await launchSetUpRuntime();
  await runtime.call('settings.update', { routing: { allowPaidFallback: true }, voice: { realtime: 'auto', engine } });
  await runtime.call('accounts.add', { provider: 'openai', baseUrl: `${provider.baseUrl}/v1`, apiKey: 'made-up-key' });
  const { chatId, agentId } = await firstChat(runtime);
  await runtime.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  const spoken = async () => {
    const lines = await runtime.call('messages.list', { conversationId: chatId });
    return lines.filter(({ kind }) => kind === 'text').map(({ body }) => body);
  };

  say(silence(1), voice(1), silence(3), voice(2), silence(20));
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile: await speakingProfile() });
  await page.evaluate(hearBoth);
  await page.evaluate(keepTrack);
  await new ChatPage(page).loaded();
  const button = (name: string) => page.getByRole('button', { name, exact: true }).first();
  await button('Call').click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /^Call / })
    .click();

  await expect.poll(() => page.evaluate(() => talkedOver().overlapMs)).toBeGreaterThan(0);
  await expect
    .poll(async () => (await spoken()).slice(0, 3))
    .toEqual([question, expect.stringMatching(heard), 'And who is away?']);
  const { heardMs, overlapMs } = await page.evaluate(() => talkedOver());
  expect(heardMs).toBeGreaterThan(1500);
  expect(overlapMs).toBeLessThan(500);

  expect(isOpen()).toBe(true);
  if (end === 'closes the page') await page.close();
  else await button('End voice').click();
  await expect.poll(isOpen, { timeout: 5000 }).toBe(false);
  if (page.isClosed()) return;
  // The one in which the window reads aloud.
  await expect.poll(() => page.evaluate('stillOpen()')).toEqual(['a graph running']);
});
