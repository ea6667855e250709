import { expect, onTestFinished, test } from 'vitest';
import { systemClock } from '../../common/time/clock.ts';
import { LiveVoice } from '../../fakes/live-voice/live-voice.ts';
import { addBrowserDevice } from '../../runtime/storage/devices/add-browser-device.ts';
import { DeviceTokens } from '../../runtime/storage/devices/device-tokens.ts';
import { say, silence, voice } from './microphone.ts';
import { talkingPage } from './talking-page.ts';

declare const unplug: () => void;
declare const stillOpen: () => string[];

test('a spoken line is answered aloud, and speaking over the answer silences it', async () => {
  const answer = 'The delivery comes on Thursday morning, with twelve boxes of paper. '.repeat(20).trim();
  const { runtime, lines, page, levels, button, callManager } = await talkingPage(answer);
  const linesOf = async (by: string) => (await lines()).filter(({ authorKind }) => authorKind === by);

  say(silence(3), voice(1.5), silence(60));
  await callManager();
  await expect.poll(async () => (await levels()).played).toBeCloseTo(0.3, 1);
  expect((await linesOf('human')).map(({ body }) => body)).toEqual([expect.stringMatching(/^Heard/)]);
  expect((await linesOf('agent')).map(({ body }) => body)).toEqual([answer]);

  // The next microphone takes the place of one that is unplugged, and hears what is said from now on.
  say(silence(0.5), voice(4), silence(60));
  await page.evaluate(() => unplug());
  await expect.poll(levels).toEqual({ heard: expect.toSatisfy((level) => level > 0.1), played: 0 });
  await expect
    .poll(async () => (await linesOf('human')).map(({ meta }) => meta.speech?.cut))
    .toEqual([undefined, true]);

  // The chat keeps what was heard.
  const [{ body: heard } = { body: '' }] = await linesOf('agent');
  expect(heard).toMatch(/^The delivery .*…$/);
  expect(answer.startsWith(heard.slice(0, -1))).toBe(true);

  await expect.poll(async () => (await levels()).played).toBeCloseTo(0.3, 1);
  await button('Dictate').click();
  await expect.poll(() => runtime.call('calls.live')).toEqual({ calls: [] });
  await button('Stop dictation').click();
  // The speaker's stays.
  await expect.poll(() => page.evaluate(() => stillOpen())).toEqual(['a graph running']);
});

const lookElsewhere = () => {
  Object.defineProperty(document, 'hidden', { value: true, configurable: true });
  document.dispatchEvent(new Event('visibilitychange'));
};

test.each<[way: string, leave: (page: Awaited<ReturnType<typeof talkingPage>>) => Promise<void>]>([
  ['hanging up', ({ button }) => button('End voice').click()],
  ['looking at another tab', ({ page }) => page.evaluate(lookElsewhere)],
  ['dictating', ({ button }) => button('Dictate').click()],
])('what is said right before %s still belongs to the call', async (_, leave) => {
  const talking = await talkingPage('Fine.');
  const { runtime, lines, levels, callManager } = talking;
  const running = async () => (await runtime.call('calls.live')).calls.map(({ callId }) => callId);
  say(silence(3), voice(1.5), silence(60));
  await callManager();
  const heard = async () => (await levels()).heard;
  await expect.poll(heard).toBeGreaterThan(0.1);
  const [id] = await running();
  await expect.poll(heard).toBeLessThan(0.02);
  await leave(talking);
  await expect.poll(running).toEqual([]);
  const said = (await lines()).filter(({ authorKind }) => authorKind === 'human');
  expect(said).toMatchObject([{ body: expect.stringMatching(/^Heard/), meta: { call: { id } } }]);
});

test('what is said right before a live voice begins in another chat reaches the chat that listened', async () => {
  const { runtime, lines, levels, callManager, page, button } = await talkingPage('Fine.');
  const provider = await LiveVoice.start();
  onTestFinished(() => provider.close());
  const [agent] = await runtime.call('agents.list');
  const other = await runtime.call('chats.create', { agentIds: [agent!.id], title: 'Other' });
  say(silence(9), voice(1.5), silence(60));
  await callManager();
  await expect.poll(async () => (await runtime.call('calls.live')).calls).toHaveLength(1);
  const voiceSettings = { realtime: 'auto', engine: 'gpt-realtime' } as const;
  await runtime.call('settings.update', { routing: { allowPaidFallback: true }, voice: voiceSettings });
  await runtime.call('accounts.add', { provider: 'openai', baseUrl: `${provider.baseUrl}/v1`, apiKey: 'made-up-key' });
  await page.evaluate((id) => location.assign(`#/chat/${id}`), other.id);
  await button('Call').click();
  const call = page.getByRole('dialog').getByRole('button', { name: /^Call / });
  await call.waitFor();
  const heard = async () => (await levels()).heard;
  await expect.poll(heard).toBeGreaterThan(0.1);
  await expect.poll(heard).toBeLessThan(0.02);
  await call.click();
  const said = async () => (await lines()).flatMap(({ authorKind, body }) => (authorKind === 'human' ? body : []));
  await expect.poll(said).toEqual([expect.stringMatching(/^Heard/)]);
  await expect.poll(() => provider.callers).toHaveLength(1);
});

test('whoever looks at something else during a call reads in its pill why they hear nothing', async () => {
  const { page, button, callManager } = await talkingPage('Fine.', { speaks: false });
  say(silence(3), voice(1.5), silence(60));
  await callManager();
  await page.getByText('Can’t speak here').waitFor();
  await button('Shrink the call').click();
  await button('Back to the call').getByText('Can’t speak here').waitFor();
});

/** A voice of the browser that reads for a minute, unless it is stopped. */
const browserVoice = `{
  let line;
  SpeechSynthesisUtterance = class { constructor(text) { this.text = text; } };
  const own = {
    speaking: { get: () => line !== undefined },
    getVoices: { value: () => [{ name: 'Anna', lang: 'en-US' }] },
    speak: { value: (it) => (it.text ? (line = it) : it.onend?.()) },
    cancel: { value() { const was = line; line = undefined; was?.onerror?.(); } },
    pause: { value() {} },
    resume: { value() {} },
  };
  Object.defineProperties(speechSynthesis, own);
}`;

test("whoever speaks over the browser's own voice is heard, and silences it", async () => {
  const answer = 'The delivery comes on Thursday morning, with twelve boxes of paper and a tablet.';
  const { lines, page, callManager } = await talkingPage(answer, { speaks: false });
  await page.evaluate(browserVoice);
  const isRead = () => page.evaluate(() => speechSynthesis.speaking);
  say(silence(3), voice(1.5), silence(60));
  await callManager();
  await expect.poll(isRead).toBe(true);
  say(silence(0.5), voice(4), silence(60));
  await page.evaluate(() => unplug());
  const cuts = async () =>
    (await lines()).flatMap(({ authorKind, meta }) => (authorKind === 'human' ? [meta.speech?.cut] : []));
  await expect.poll(cuts).toEqual([undefined, true]);
});

test.each(['the phone', 'another window'])('a window falls silent when its call is taken over on %s', async (where) => {
  const answer = 'It comes on Thursday, with boxes. '.repeat(40).trim();
  const { runtime, chatId, levels, button, callManager } = await talkingPage(answer);
  say(silence(3), voice(1.5), silence(60));
  await callManager();
  await expect.poll(async () => (await levels()).played).toBeCloseTo(0.3, 1);

  const isPhone = where === 'the phone';
  const token = runtime.withData((db) => {
    addBrowserDevice(db, { deviceId: 'dev_pixel', name: 'Pixel', at: Date.now() });
    return new DeviceTokens(db, systemClock).issueDevice('dev_pixel');
  });
  const other = isPhone ? await runtime.connect({ token }) : runtime;
  const live = async () => (await other.call('calls.live')).calls;
  const callId = (await live())[0]?.callId;
  await other.call('calls.start', { conversationId: chatId, callId, takeover: true });
  await button('Join').first().waitFor();
  await expect.poll(async () => (await levels()).played).toBe(0);
  expect(await live()).toMatchObject([{ callId, device: isPhone ? 'Pixel' : expect.not.stringMatching('Pixel') }]);
});
