import { expect, test } from 'vitest';
import { LiveService } from '../../fakes/live-voice/live-service.ts';
import { callablePage } from './call-page.ts';
import { FaultyLink } from './faulty-link.ts';
import { say, silence, speakingProfile } from './microphone.ts';

const broken = 'a short break of the link leaves a call with %s as it was; a dead runtime ends it';

test.each(['gpt-live', 'talker'])(broken, async (engine) => {
  const profile = await speakingProfile();
  const link = await FaultyLink.into(profile);
  const provider = await LiveService.start({});
  const { runtime, page, call, calls, hasMicrophone } = await callablePage(provider, engine, { profile });
  say(silence(60));
  await call();
  await expect.poll(() => link.answered).toContain('calls.start');

  await link.cut();
  await page.waitForTimeout(3000);
  link.mend();
  // The runtime holds the seat of a device that is gone for ten seconds.
  await page.waitForTimeout(11_000);
  expect([await calls(), await hasMicrophone()]).toEqual([['running'], true]);

  await runtime.stop('SIGKILL');
  await expect.poll(hasMicrophone).toBe(false);
});

test('a voice that its provider refuses gives way to the free one, and the chat says so once', async () => {
  const provider = await LiveService.start({});
  provider.refuses = { status: 500, error: 'Too many calls.' };
  const { call, calls, hangUp, hasMicrophone, lines } = await callablePage(provider, 'gpt-live');
  say(silence(60));
  await call();
  const said = "GPT-Live didn't connect – using the free voice.";
  await expect.poll(() => lines('status')).toContain(said);
  await expect.poll(hasMicrophone).toBe(true);
  expect((await lines('status')).filter((line) => line === said)).toHaveLength(1);
  expect(await calls()).toEqual(['running']);

  await hangUp.click();
  await expect.poll(calls).toEqual([]);
  await expect.poll(hasMicrophone).toBe(false);
});

test('without a microphone no call begins', async () => {
  const refuseMicrophone = `navigator.mediaDevices.getUserMedia = async () => {
    throw new DOMException('Permission denied', 'NotAllowedError');
  }`;
  const { page, call, lines } = await callablePage(await LiveService.start({}), 'gpt-live', {
    script: refuseMicrophone,
  });
  await call();
  await page.getByText('Access was not allowed.').first().waitFor();
  expect(await lines('status')).toEqual([]);
});
