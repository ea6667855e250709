import { expect, test } from 'vitest';
import type { PageTalk } from '../../app/ui/voice/talk/free/talk.test-support.ts';
import { systemClock } from '../../common/time/clock.ts';
import { addBrowserDevice } from '../../runtime/storage/devices/add-browser-device.ts';
import { DeviceTokens } from '../../runtime/storage/devices/device-tokens.ts';
import { say, silence, voice } from './microphone.ts';
import { talkingPage } from './talking-page.ts';

declare const talk: PageTalk;
declare const unplug: () => void;
declare const stillOpen: () => string[];

test('a spoken line is answered aloud, and speaking over the answer silences it', async () => {
  const answer = 'The delivery comes on Thursday morning, with twelve boxes of paper. '.repeat(20).trim();
  const { runtime, chatId, lines, page, levels } = await talkingPage(answer);
  const status = () => page.evaluate(() => talk.conversations().map((one) => one.status));
  const bodies = async (by: string) => (await lines()).flatMap((line) => (line.authorKind === by ? line.body : []));

  say(silence(2), voice(1.5), silence(60));
  expect(await page.evaluate((id) => talk.start(id), chatId)).toBe(true);
  await expect.poll(async () => (await levels()).played).toBeCloseTo(0.3, 1);
  expect([await bodies('human'), await bodies('agent')]).toEqual([[expect.stringMatching(/^Heard/)], [answer]]);

  // The next microphone takes the place of one that is unplugged, and hears what is said from now on.
  say(silence(0.5), voice(4), silence(60));
  await page.evaluate(() => unplug());
  await expect.poll(levels).toEqual({ heard: true, played: 0 });
  await expect.poll(() => bodies('human')).toHaveLength(2);
  const spoken = (await lines()).filter(({ authorKind }) => authorKind === 'human');
  expect(spoken.map(({ meta }) => meta.speech?.cut)).toEqual([undefined, true]);

  await expect.poll(status).toEqual(['speaking']);
  await page.evaluate((id) => talk.dictate(id), chatId);
  expect(await status()).toEqual([]);
  await page.evaluate(() => talk.cancel());
  await expect.poll(() => runtime.call('calls.live')).toEqual({ calls: [] });
  // The speaker's stays.
  expect(await page.evaluate(() => stillOpen())).toEqual(['a graph running']);
});

test('a window falls silent when its call is taken over on the phone', async () => {
  const { runtime, chatId, page, levels } = await talkingPage('It comes on Thursday, with boxes. '.repeat(40).trim());
  say(silence(2), voice(1.5), silence(60));
  await page.evaluate((id) => talk.start(id), chatId);
  await expect.poll(async () => (await levels()).played).toBeCloseTo(0.3, 1);

  const token = runtime.withData((db) => {
    addBrowserDevice(db, { deviceId: 'dev_pixel', name: 'Pixel', at: Date.now() });
    return new DeviceTokens(db, systemClock).issueDevice('dev_pixel');
  });
  const phone = await runtime.connect({ token });
  const live = async () => (await phone.call('calls.live')).calls;
  const callId = (await live())[0]?.callId;
  await phone.call('calls.start', { conversationId: chatId, callId, takeover: true });
  await expect.poll(() => page.evaluate(() => talk.conversations())).toEqual([]);
  await expect.poll(async () => (await levels()).played).toBe(0);
  expect(await live()).toMatchObject([{ callId, device: 'Pixel' }]);
});
