import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { turnModels } from '../../common/models/helper-speech-models.ts';
import { joinAs, pcsOfOneNetwork, twoPcs } from '../devices/two-pcs.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { canary, fakeSpeechEngine, plantModel, voiceModel } from '../support/speech-models.ts';
import { openPage } from './browser.ts';
import { ChatPage } from './chat-page.ts';
import { say, silence, speakingProfile, voice } from './microphone.ts';
import { hearBoth } from './talking-over.ts';

const poll = { timeout: 60_000, interval: 500 };

async function windowOf(runtime: RuntimeProcess, route: string) {
  const profile = await speakingProfile();
  await profile.route('**/turn/*.onnx', (request) => request.fulfill({ body: '' }));
  const page = await openPage(runtime, { route, profile });
  await page.evaluate(hearBoth);
  return page;
}

async function canSpeak(...pcs: RuntimeProcess[]) {
  for (const { data } of pcs) for (const model of [canary, voiceModel, ...turnModels]) plantModel(data, model);
  for (const pc of pcs)
    await pc.call('settings.update', { voice: { localStt: canary, localTts: voiceModel }, routing: { stt: 'local' } });
}

async function callFrom(page: Page, name: string) {
  await page.getByRole('button', { name: 'Call', exact: true }).click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: `Call ${name}` })
    .click();
}

test('two people call each other by name, and give each other tasks that no agent touches', async () => {
  const [home, anns] = await twoPcs({ env: { TAMSEL_SPEECH_STAND_IN: fakeSpeechEngine } });
  await canSpeak(home, anns);
  await joinAs('member', home, anns, 'Ann');
  const ann = (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id ?? '';
  const { id: conversationId } = await home.call('chats.direct', { memberId: ann });
  say(...Array.from({ length: 20 }, () => [voice(1.5), silence(2)]).flat());
  const [danas, hers] = [await windowOf(home, `/chat/${conversationId}`), await windowOf(anns, '/tasks')];
  const chat = new ChatPage(danas);
  await chat.loaded();

  const ring = hers.getByRole('alertdialog', { name: 'Dana calls' });
  await callFrom(danas, 'Ann');
  await ring.waitFor();
  await danas.getByText('Ringing Ann…').waitFor();
  await ring.getByRole('button', { name: 'Decline' }).click();
  await chat.log.getByText('Ann declined the call.').waitFor();
  await danas.getByRole('button', { name: 'Call', exact: true }).waitFor();

  await callFrom(danas, 'Ann');
  await ring.getByRole('button', { name: 'Accept' }).click();
  for (const [page, name] of [
    [danas, 'Ann'],
    [hers, 'Dana'],
  ] as const) {
    await expect.poll(() => page.evaluate(() => talkedOver().heardMs), poll).toBeGreaterThan(500);
    await page.getByRole('region', { name: new RegExp(`^Call (in|with) ${name}`) }).waitFor();
  }
  await danas.getByRole('button', { name: 'End call' }).click();

  // It is over for both. She calls back.
  await callFrom(hers, 'Dana');
  const back = danas.getByRole('alertdialog', { name: 'Ann calls' });
  await back.waitFor();
  await back.getByRole('button', { name: 'Accept' }).click();
  await danas.getByRole('region', { name: 'Call in Ann' }).waitFor();
  await hers.getByRole('button', { name: 'End voice' }).click();
  await danas.getByRole('button', { name: 'Call', exact: true }).waitFor();

  await chat.send('/task Fetch the parcel');
  await danas.getByText('✓ Task → Ann').waitFor();
  await hers.evaluate(() => Object.assign(location, { hash: '#/tasks' }));
  await hers.getByText('Fetch the parcel').first().waitFor();
  await danas.evaluate(() => Object.assign(location, { hash: '#/tasks' }));
  await home.call('tasks.addLine', { text: 'Buy paper', to: 'me', clientId: 'paper' });
  await danas.getByRole('button', { name: 'Buy paper' }).first().click({ button: 'right' });
  await danas.getByRole('menuitem', { name: 'Give to…' }).click();
  await danas.getByRole('menuitem', { name: 'Ann' }).click();
  await hers.getByText('Buy paper').first().waitFor();
  const owners = async () => (await home.call('tasks.list', {})).map(({ assigneeId }) => assigneeId);
  expect(await owners()).toEqual([ann, ann]);
}, 400_000);

test('two colleagues call each other from their own PCs and hear each other, and their owner sees nothing to join', async () => {
  const env = { TAMSEL_SPEECH_STAND_IN: fakeSpeechEngine };
  const pcs = await pcsOfOneNetwork(['Dana', 'Ann', 'Bob'], { env });
  const [home, anns, bobs] = pcs as [RuntimeProcess, RuntimeProcess, RuntimeProcess];
  await canSpeak(anns, bobs);
  await joinAs('member', home, anns, 'Ann');
  await joinAs('member', home, bobs, 'Bob');
  const bob = async () => (await anns.call('people.list')).find(({ name }) => name === 'Bob')?.id;
  await expect.poll(bob, poll).toBeTruthy();
  const { id } = await anns.call('chats.direct', { memberId: (await bob()) ?? '' });
  say(...Array.from({ length: 20 }, () => [voice(1.5), silence(2)]).flat());
  const [hers, his] = [await windowOf(anns, `/chat/${id}`), await windowOf(bobs, '/tasks')];
  await new ChatPage(hers).loaded();
  const ring = his.getByRole('alertdialog', { name: 'Ann calls' });
  await callFrom(hers, 'Bob');
  await hers.getByText('Ringing Bob…').waitFor();
  await ring.getByRole('button', { name: 'Decline' }).click();
  await hers.getByText('Bob declined the call.').waitFor();
  await hers.getByRole('button', { name: 'Call', exact: true }).waitFor();

  await callFrom(hers, 'Bob');
  await ring.getByRole('button', { name: 'Accept' }).click();
  for (const page of [hers, his])
    await expect.poll(() => page.evaluate(() => talkedOver().heardMs), poll).toBeGreaterThan(500);
  const danas = await windowOf(home, '/chats');
  await danas.getByText(/^(Ann|Bob) & (Ann|Bob)$/).click();
  await danas.getByText('On call').waitFor();
  expect(await danas.getByRole('button', { name: /^(Join|Call)$/ }).count()).toBe(0);
  await hers.getByRole('button', { name: 'End voice' }).click();
  await his.getByRole('button', { name: 'Call', exact: true }).waitFor();
}, 400_000);

test('what a caller says leaves their window once somebody has accepted, and never reaches whoever only rings', async () => {
  const env = { TAMSEL_SPEECH_STAND_IN: fakeSpeechEngine };
  const pcs = await pcsOfOneNetwork(['Dana', 'Ann', 'Bob'], { env });
  const [home, anns, bobs] = pcs as [RuntimeProcess, RuntimeProcess, RuntimeProcess];
  await canSpeak(home);
  await joinAs('member', home, anns, 'Ann');
  await joinAs('member', home, bobs, 'Bob');
  const people = (await home.call('people.list')).flatMap(({ id, owner }) => (owner ? [] : id));
  const { id } = await home.call('chats.create', { title: 'Launch', agentIds: [], people });
  say(...Array.from({ length: 30 }, () => [voice(1.5), silence(2)]).flat());
  const [danas, hers, his] = [
    await windowOf(home, `/chat/${id}`),
    await windowOf(anns, '/tasks'),
    await windowOf(bobs, '/tasks'),
  ];
  await new ChatPage(danas).loaded();
  await danas.getByRole('button', { name: 'Join', exact: true }).first().click();
  await danas.getByRole('button', { name: 'End voice' }).waitFor();
  const [{ callId = '' } = {}] = (await home.call('calls.live')).calls;
  // Without a ring tone, which would count as heard.
  await home.call('calls.invite', { callId, people, alert: 'display' });
  const rings = [hers, his].map((page) => page.getByRole('alertdialog', { name: 'Dana calls' }));
  await Promise.all(rings.map((ring) => ring.waitFor()));
  await expect.poll(() => danas.evaluate(() => talkedOver().spokenMs), poll).toBeGreaterThan(5000);
  const recordings = () => home.withData((db) => db.all("SELECT id FROM files WHERE name = 'Utterance.wav'"));
  expect(recordings()).toEqual([]);

  await rings[0]?.getByRole('button', { name: 'Accept' }).click();
  await expect.poll(() => hers.evaluate(() => talkedOver().heardMs), poll).toBeGreaterThan(500);
  const lines = async () =>
    (await home.call('messages.list', { conversationId: id })).filter(({ kind }) => kind === 'text');
  await expect.poll(lines, poll).not.toEqual([]);
  expect(recordings()).not.toEqual([]);
  expect(await his.evaluate(() => talkedOver().heardMs)).toBe(0);
}, 400_000);
