import { expect, test } from 'vitest';
import { turnModels } from '../../common/models/helper-speech-models.ts';
import { joinAs, twoPcs } from '../devices/two-pcs.ts';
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

test('two people call each other by name, and give each other tasks that no agent touches', async () => {
  const [home, anns] = await twoPcs({ env: { TAMSEL_SPEECH_STAND_IN: fakeSpeechEngine } });
  for (const { data } of [home, anns]) for (const model of [canary, voiceModel, ...turnModels]) plantModel(data, model);
  for (const pc of [home, anns])
    await pc.call('settings.update', { voice: { localStt: canary, localTts: voiceModel }, routing: { stt: 'local' } });
  await joinAs('member', home, anns, 'Ann');
  const ann = (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id ?? '';
  const { id: conversationId } = await home.call('chats.direct', { memberId: ann });
  say(...Array.from({ length: 20 }, () => [voice(1.5), silence(2)]).flat());
  const [danas, hers] = [await windowOf(home, `/chat/${conversationId}`), await windowOf(anns, '/tasks')];
  const chat = new ChatPage(danas);
  await chat.loaded();

  const call = async () => {
    await danas.getByRole('button', { name: 'Call', exact: true }).click();
    await danas.getByRole('dialog').getByRole('button', { name: 'Call Ann' }).click();
  };
  const ring = hers.getByRole('alertdialog', { name: 'Dana calls' });
  await call();
  await ring.waitFor();
  await danas.getByText('Ringing Ann…').waitFor();
  await ring.getByRole('button', { name: 'Decline' }).click();
  await chat.log.getByText('Ann declined the call.').waitFor();
  await danas.getByRole('button', { name: 'Call', exact: true }).waitFor();

  await call();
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
  await hers.getByRole('button', { name: 'Call', exact: true }).click();
  await hers.getByRole('dialog').getByRole('button', { name: 'Call Dana' }).click();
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
