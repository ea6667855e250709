import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Account } from '../../../common/records/account.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import type { SpeechPull } from '../../../common/records/hearing.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { noticeList } from '../controls/notices/notices.ts';
import { toastList } from '../controls/notices/toasts.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { linkLost } from '../foundation/link/rpc-error.ts';
import { startSpeechDownloadNotice } from '../frame/notices/speech-download-notice.ts';
import { accountList, modelList } from './models.ts';
import { settingsValue } from './settings.ts';
import { forgetPulls, isPulling, pullLocalModel, sttDownloadProblem, voiceDownloadText } from './speech-models.ts';

const [hearing, voice] = ['canary-180m-flash-int8', 'supertonic-3-int8'];

function tell(pull: Partial<SpeechPull>): void {
  const data = { id: hearing, state: 'downloading', done: 30, total: 100, ...pull };
  rpc.receiveFrame({ event: 'voice.pull', data });
}

afterEach(() => {
  forgetPulls(() => true);
  [settingsValue.value, accountList.value, modelList.value] = [null, [], []];
});

test('dictation waits for its model only while nothing else may hear', () => {
  const settings = (routing: object, localStt?: string) =>
    (settingsValue.value = { routing, voice: { localStt } } as Settings);
  const listed = { available: true, functions: ['stt'], caps: {} } as unknown as CatalogModel;
  expect(sttDownloadProblem()).toBeUndefined();
  tell({ id: voice });
  expect(sttDownloadProblem()).toBeUndefined();
  tell({});
  expect(sttDownloadProblem()).toBe('Speech model downloading 30 %');

  modelList.value = [{ ...listed, available: false }];
  expect(sttDownloadProblem()).toBeDefined();
  modelList.value = [listed];
  expect(sttDownloadProblem()).toBeUndefined();
  settings({ stt: 'off' });
  expect(sttDownloadProblem()).toBeDefined();
  settings({ stt: 'off' }, hearing);
  expect(sttDownloadProblem()).toBeUndefined();
  modelList.value = [];
  settings({});
  accountList.value = [{ provider: 'codex', enabled: true, state: 'ok' } as Account];
  expect(sttDownloadProblem()).toBeUndefined();
});

test.each([
  [{ done: 79 }, '79 %, a few minutes'],
  [{ done: 80 }, 'almost ready'],
  [{ state: 'unpacking' as const, done: 0 }, 'almost ready'],
  [{ state: 'failed' as const }, undefined],
])('a voice at %o is %s', (pull, left) => {
  sttDownloadProblem();
  tell({ id: voice, ...pull });
  if (left) expect(voiceDownloadText()).toContain(`(${left})`);
  else expect(voiceDownloadText()).toBeUndefined();
});

test('a download runs on in the runtime when the link to it breaks', async () => {
  rpc.status.value = 'open';
  vi.spyOn(rpc, 'call').mockRejectedValue(linkLost());
  onTestFinished(() => {
    rpc.status.value = 'closed';
    vi.restoreAllMocks();
  });
  await pullLocalModel(hearing);
  expect([isPulling(hearing), toastList.value]).toEqual([true, []]);
});

test('after the first run, the notice tells of downloads that nobody asked for while they run', () => {
  onTestFinished(startSpeechDownloadNotice(() => []));
  const shown = () => noticeList.value.map(({ text }) => text);
  tell({});
  expect(shown()).toEqual([]);
  tell({ id: voice, auto: true });
  settingsValue.value = { onboarding: { step: 'model' } } as unknown as Settings;
  expect(shown()).toEqual([]);
  settingsValue.value = null;
  expect(shown()).toEqual(['Downloading the local voice · 30 %']);
  tell({ id: voice, auto: true, state: 'failed', error: 'The disk is full.' });
  expect(shown()).toEqual([]);
});
