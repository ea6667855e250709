import { expect, test } from 'vitest';
import { turnModels } from '../../common/models/helper-speech-models.ts';
import { pcm16Bytes } from '../../common/sound/pcm.ts';
import { LiveService } from '../../fakes/live-voice/live-service.ts';
import { LiveVoice } from '../../fakes/live-voice/live-voice.ts';
import { joinAs, twoPcs } from '../devices/two-pcs.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { canary, fakeSpeechEngine, plantModel, voiceModel } from '../support/speech-models.ts';
import { openPage } from './browser.ts';
import { keepTrack, say, silence, speakingProfile, voice } from './microphone.ts';
import { hearBoth } from './talking-over.ts';

const poll = { timeout: 60_000, interval: 500 };

/** Both windows have one microphone, and a loop in this one would hear what is said in the other. */
const hearNothing = `{
  const { mediaDevices } = navigator;
  const open = mediaDevices.getUserMedia.bind(mediaDevices);
  mediaDevices.getUserMedia = async (wanted) => {
    const stream = await open(wanted);
    for (const track of stream.getTracks()) track.enabled = false;
    return stream;
  };
}`;

/** A window whose person can speak, and which tells what it plays. */
async function windowOf(runtime: RuntimeProcess, route: string) {
  const profile = await speakingProfile();
  await profile.route('**/turn/*.onnx', (request) => request.fulfill({ body: '' }));
  const page = await openPage(runtime, { route, profile });
  await page.evaluate(keepTrack);
  await page.evaluate(hearBoth);
  return page;
}

test.each([
  ['gpt-realtime', LiveVoice],
  ['gpt-live', LiveService],
] as const)(
  'a colleague is rung at her own PC, hears %s there, and speaks over it',
  async (engine, Provider) => {
    const provider = await Provider.start({
      hear: () => 'When does the van come?',
      reply: () => 'One, two, three, four, five, six, seven, eight, nine, ten.',
      speak: (_, rate) => pcm16Bytes(Float32Array.from({ length: 10 * rate }, (_, at) => 0.3 * Math.sin(at / 10))),
    });
    const [home, anns] = await twoPcs({ env: { TAMSEL_SPEECH_STAND_IN: fakeSpeechEngine } });
    for (const { data } of [home, anns])
      for (const model of [canary, voiceModel, ...turnModels]) plantModel(data, model);
    await anns.call('settings.update', {
      voice: { localStt: canary, localTts: voiceModel },
      routing: { stt: 'local' },
    });
    await joinAs('member', home, anns, 'Ann');
    await home.call('settings.update', {
      routing: { allowPaidFallback: true },
      voice: { realtime: 'auto', engine },
    });
    await home.call('accounts.add', { provider: 'openai', baseUrl: `${provider.baseUrl}/v1`, apiKey: 'made-up-key' });
    const { id } = await home.call('agents.create', { name: 'Mara' });
    await home.call('agents.update', { id, patch: { status: 'paused' } });

    say(silence(60));
    const [danas, hers] = [await windowOf(home, '/calls'), await windowOf(anns, '/tasks')];
    await danas.getByRole('button', { name: 'New call' }).first().click();
    const sheet = danas.getByRole('dialog', { name: 'Call' });
    for (const name of [/^Mara/, /^Ann/]) await sheet.getByRole('checkbox', { name }).click();
    await sheet.getByRole('button', { name: 'Call Mara and Ann' }).click();

    const ring = hers.getByRole('alertdialog', { name: 'Dana calls' });
    await ring.waitFor();
    await ring.getByRole('button', { name: 'Accept' }).click();
    const [{ callId = '', conversationId = '', holder = '' } = {}] = (await home.call('calls.live')).calls;
    const people = async () => (await home.call('calls.state', { callId })).people.map(({ state }) => state);
    await expect.poll(people, poll).toEqual(['in', 'in']);
    // Wherever she goes, it stays in reach.
    await hers.goBack();
    await hers.getByRole('button', { name: 'Back to the call' }).click();
    await hers.getByRole('region', { name: /^Call with / }).waitFor();

    await hers.evaluate(hearNothing);
    say(silence(0.5), voice(1), silence(60));
    await Promise.all([danas, hers].map((page) => page.evaluate('unplug()')));
    await expect.poll(async () => (await hers.evaluate(() => talkedOver())).heardMs, poll).toBeGreaterThan(3000);

    // As her window tells it.
    const speaks = { conversationId, callId, to: holder, data: { op: 'speaks', on: true } } as const;
    expect(await anns.call('calls.signal', speaks)).toEqual({ sent: true });
    // The answer takes ten seconds.
    const heardMs = () => danas.evaluate(() => talkedOver().heardMs);
    const moreInHalfASecond = async () => {
      const before = await heardMs();
      await danas.waitForTimeout(500);
      return (await heardMs()) - before;
    };
    await expect.poll(moreInHalfASecond, poll).toBe(0);
    expect(await heardMs()).toBeLessThan(8000);
    provider.close();
  },
  240_000,
);
