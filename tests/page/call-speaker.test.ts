import { expect, test } from 'vitest';
import { LiveVoice } from '../../fakes/live-voice/live-voice.ts';
import { callablePage } from './call-page.ts';
import { say, silence } from './microphone.ts';

/** A headset is there, and `speakers` tells where the page plays its sound. */
const headset = `
  const players = new Map();
  speakers = () => [...players.values()];
  for (const { prototype } of [AudioContext, HTMLMediaElement])
    prototype.setSinkId = async function (speaker) { players.set(this, speaker); };
  const { mediaDevices } = navigator;
  const list = mediaDevices.enumerateDevices.bind(mediaDevices);
  mediaDevices.enumerateDevices = async () =>
    [...(await list()), { kind: 'audiooutput', deviceId: 'headset', label: 'Headset' }];
`;

test.each(['gpt-realtime', 'talker'])('a speaker that is chosen in a call plays the voice of %s', async (engine) => {
  const { page, call, hangUp } = await callablePage(await LiveVoice.start({}), engine, { script: headset });
  const speakers = () => page.evaluate<string[]>('speakers()');
  say(silence(60));
  await call();
  const panel = page.getByRole('region', { name: /^Call in / });
  await panel.getByRole('button', { name: 'Audio devices' }).click();
  await page.getByRole('menuitemcheckbox', { name: 'Headset' }).click();
  await expect.poll(speakers).toContain('headset');
  await hangUp.click();
  await expect.poll(speakers).not.toContain('headset');
});
