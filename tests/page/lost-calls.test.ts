import { expect, test } from 'vitest';
import { LiveService } from '../../fakes/live-voice/live-service.ts';
import { LiveVoice } from '../../fakes/live-voice/live-voice.ts';
import { crashAndRestart } from '../support/runtime.ts';
import { openPage } from './browser.ts';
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

test.each([
  [
    'gpt-live',
    'GPT-Live',
    async () => Object.assign(await LiveService.start({}), { refuses: { status: 500, error: 'Too many calls.' } }),
  ],
  ['gpt-realtime', 'GPT Realtime', async () => Object.assign(await LiveVoice.start({}), { refuses: 500 })],
] as const)(
  '%s: a voice that its provider refuses gives way to the free one in the same call, and the chat says so once',
  async (engine, name, refusing) => {
    const { call, calls, hangUp, hasMicrophone, lines } = await callablePage(await refusing(), engine);
    say(silence(60));
    await call();
    const said = `${name} didn't connect – using the free voice.`;
    await expect.poll(() => lines('status')).toContain(said);
    await expect.poll(hasMicrophone).toBe(true);
    const [notes, rows] = [await lines('status'), (line: string) => line.startsWith('Call from ')];
    expect([notes.filter((line) => line === said).length, notes.filter(rows).length]).toEqual([1, 1]);
    expect(await calls()).toEqual(['running']);

    await hangUp.click();
    await expect.poll(calls).toEqual([]);
    await expect.poll(hasMicrophone).toBe(false);
  },
);

test.each([
  ['gpt-realtime', LiveVoice],
  ['gpt-live', LiveService],
] as const)('whoever talks with %s hears of it when the runtime was started anew', async (engine, Provider) => {
  const { runtime, page, call, hasMicrophone } = await callablePage(await Provider.start({}), engine);
  say(silence(60));
  await call();
  await page.getByRole('region', { name: /^Call/ }).getByText('Listening').waitFor();
  await crashAndRestart(runtime);
  await page.getByText('The connection to Tamsel was lost.').first().waitFor();
  expect(await hasMicrophone()).toBe(false);
});

test('what an agent says while the link is down is read out once it is back', async () => {
  const profile = await speakingProfile();
  const link = await FaultyLink.into(profile);
  const { runtime, chatId, call, lines } = await callablePage(await LiveService.start({}), 'talker', { profile });
  say(silence(60));
  await call();
  await expect.poll(() => link.answered).toContain('calls.start');
  await link.cut();
  for (const { id } of await runtime.call('agents.list'))
    await runtime.call('agents.update', { id, patch: { status: 'idle' } });
  await runtime.call('messages.send', { conversationId: chatId, body: 'Is it packed?' });
  await expect.poll(() => lines('text')).toHaveLength(2);
  expect(link.answered).not.toContain('calls.reading');
  link.mend();
  await expect.poll(() => link.answered).toContain('calls.reading');
});

test('who shows their screen stays in the call while they look at something else', async () => {
  const script = `navigator.mediaDevices.getDisplayMedia = async () => {
    const screen = document.createElement('canvas');
    screen.getContext('2d');
    return screen.captureStream();
  }`;
  const { page, call, calls, hasMicrophone } = await callablePage(await LiveService.start({}), 'talker', { script });
  say(silence(60));
  await call();
  const view = page.getByRole('region', { name: /^Call in / });
  await view.getByRole('button', { name: 'Audio devices' }).click();
  await page.getByRole('menuitemcheckbox', { name: 'Show my screen' }).click();
  const stop = view.getByRole('button', { name: 'Stop', exact: true });
  await stop.waitFor();
  const goElsewhere = () =>
    page.evaluate(() => {
      Object.defineProperty(document, 'hidden', { value: true, configurable: true });
      document.dispatchEvent(new Event('visibilitychange'));
    });
  await goElsewhere();
  expect([await calls(), await hasMicrophone()]).toEqual([['running'], true]);
  await stop.click();
  await stop.waitFor({ state: 'detached' });
  await goElsewhere();
  await expect.poll(calls).toEqual([]);
  await page.getByText('A browser in the background may stop the microphone').waitFor();
});

test('when its provider ends a voice, the free one speaks on in the same call', async () => {
  const provider = await LiveService.start({});
  const { page, call, calls, hangUp, hasMicrophone, lines } = await callablePage(provider, 'gpt-live');
  say(silence(60));
  await call();
  const panel = page.getByRole('region', { name: /^Call/ });
  await panel.getByText('GPT-Live').waitFor();
  await panel.getByText('Listening').waitFor();
  await panel.getByRole('button', { name: 'Mute' }).click();

  provider.tell({ type: 'session.closed', reason: 'expired' });
  await page.getByText('The live voice ended – using the free voice.').first().waitFor();
  await panel.getByText('Free voice').waitFor();
  await expect.poll(hasMicrophone).toBe(true);
  // Nobody hears a person who muted themselves.
  await panel.getByRole('button', { name: 'Unmute' }).waitFor();
  expect([await calls(), (await lines('status')).filter((line) => line.startsWith('Call '))]).toMatchObject([
    ['running'],
    { length: 1 },
  ]);
  await hangUp.click();
  await expect.poll(calls).toEqual([]);
});

test('another window of the same PC takes the voice over, and the first one falls silent', async () => {
  const profile = await speakingProfile();
  const provider = await LiveService.start({});
  const { runtime, chatId, call, calls, hasMicrophone } = await callablePage(provider, 'gpt-live', { profile });
  say(silence(60));
  await call();
  const open = () => provider.calls.map(({ lines }) => lines.size);
  await expect.poll(open).toEqual([1]);
  await expect.poll(hasMicrophone).toBe(true);

  const second = await openPage(runtime, { route: `/chat/${chatId}`, profile });
  const ways = second.getByRole('button', { name: /^(Move call here|Join)$/ });
  await ways.nth(2).waitFor();
  // Whoever is impatient presses all there is, and gets one voice.
  await ways.evaluateAll((buttons) => {
    for (const button of buttons) (button as HTMLElement).click();
  });
  await second.getByRole('button', { name: 'End voice' }).waitFor();
  await expect.poll(open).toEqual([0, 1]);
  await expect.poll(hasMicrophone).toBe(false);
  // The first one's connection has ended by now, which is no end of the new one.
  await second.waitForTimeout(4000);
  expect([await calls(), open()]).toEqual([['running'], [0, 1]]);
  await second.getByText('GPT-Live').waitFor();
});

test('a window beside the device that has the voice takes part without it, and reports no failure', async () => {
  const profile = await speakingProfile();
  const link = await FaultyLink.into(profile);
  const { page, call, hasMicrophone } = await callablePage(await LiveService.start({}), 'gpt-live', { profile });
  const joined = { callId: 'call_elsewhere', holder: 'laptop/device:pc', joined: true };
  link.answer = ({ method }) => (method === 'calls.start' ? joined : undefined);
  say(silence(60));
  await call();
  await page.getByText('Listening').first().waitFor();
  expect([await hasMicrophone(), link.sent('calls.voiceMiss')]).toEqual([true, []]);
  // What hears the end of a sentence is still on its way: cut off, it would count as a failure.
  const isHere = () => performance.getEntriesByType('resource').some(({ name }) => name.endsWith('.wasm'));
  await expect.poll(() => page.evaluate(isHere)).toBe(true);
});

test('whoever talks is told while nobody can hear them', async () => {
  const { runtime, page, call } = await callablePage(await LiveService.start({}), 'talker');
  say(silence(60));
  await call();
  await page.getByRole('region', { name: /^Call/ }).getByText('Listening').waitFor();
  const taken = page.getByRole('status').getByText('Nobody hears you: another program has the microphone');
  await page.evaluate('silence(true)');
  await taken.waitFor();
  await page.evaluate('silence(false)');
  await taken.waitFor({ state: 'detached' });

  const [agent] = await runtime.call('agents.list');
  await runtime.call('agents.create', { name: 'Ida' });
  await runtime.call('agents.archive', { id: agent?.id ?? '' });
  await page.getByText('Nobody else is in the call').waitFor();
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
