import { signal } from '@preact/signals';
import { errorText } from '../../../common/errors.ts';
import { accountReady } from '../../../common/models/accounts/blocked.ts';
import { localSpeechModel } from '../../../common/models/helper-speech-models.ts';
import type { SpeechPurpose } from '../../../common/models/local-speech-models.ts';
import { routingOf, sttViaPlan } from '../../../common/models/routing-choice.ts';
import type { SpeechModelOffer } from '../../../common/models/speech-model-offers.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import type { LocalSpeechModels, SpeechPull } from '../../../common/records/hearing.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { runOrNotify, toastError } from '../controls/notices/toasts.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { lostText } from '../foundation/link/rpc-error.ts';
import { canCall } from '../foundation/link/session.ts';
import { accountList, modelList } from './models.ts';
import { settingsValue, updateSettings } from './settings.ts';

/** Absent until it is first loaded; null where the page may not ask, or the first load failed. */
export const localSpeechModels = signal<LocalSpeechModels | null | undefined>(undefined);

export const speechPulls = signal<ReadonlyMap<string, SpeechPull>>(new Map());

/** Grows whenever the installed models may have changed. */
export const speechModelRevision = signal(0);

const reloads = new SerialQueue();
let watching = false;

export function refreshLocalModels(): Promise<void> {
  return reloads.run(async () => {
    const answer = canCall('voice.localModels') && (await rpc.call('voice.localModels', {}).catch(() => undefined));
    localSpeechModels.value = answer || localSpeechModels.value || null;
  });
}

export function watchSpeechPulls(): void {
  if (watching) return;
  watching = true;
  rpc.on('voice.pull', notePull);
  // A download that ended with its runtime sends no last event; one that runs on sends its next.
  rpc.onOpen(() => forgetPulls(isRunning));
}

export function forgetPulls(isGone: (pull: SpeechPull) => boolean): void {
  const pulls = speechPulls.peek();
  const kept = [...pulls].filter(([, pull]) => !isGone(pull));
  if (kept.length < pulls.size) speechPulls.value = new Map(kept);
}

export function isPulling(id: string, pulls = speechPulls.value): boolean {
  return isRunning(pulls.get(id));
}

export function isRunning(pull: SpeechPull | undefined): boolean {
  return pull?.state === 'downloading' || pull?.state === 'unpacking';
}

export function pullPercent({ done, total }: SpeechPull): number {
  return total > 0 ? Math.min(100, Math.floor((done / total) * 100)) : 0;
}

export function pullText(pull: SpeechPull): string {
  return pull.state === 'unpacking' ? 'Unpacking…' : `Downloading ${pullPercent(pull)} %`;
}

/** Downloads a model, which the runtime then chooses. */
export async function pullLocalModel(id: string): Promise<void> {
  watchSpeechPulls();
  if (isPulling(id)) return;
  const bytes = { id, done: 0, total: 0 };
  const isAsked = rpc.isOpen;
  notePull({ ...bytes, state: 'downloading' });
  try {
    await rpc.call('voice.pullLocal', { id });
    if (isPulling(id)) notePull({ ...bytes, state: 'done' });
  } catch (error) {
    // The runtime downloads on without this page, and tells of it once the link is back.
    if (isAsked && errorText(error) === lostText) return;
    notePull({ ...bytes, state: 'failed', error: errorText(error) });
    toastError(error, 'Download failed');
  }
}

export async function chooseLocalModel({ id, purpose }: SpeechModelOffer): Promise<void> {
  const voice = purpose === 'stt' ? { localStt: id } : { localTts: id };
  await runOrNotify(() => updateSettings({ voice }), 'Could not save the choice');
}

/** The runtime takes it out of use first. */
export async function removeLocalModel(id: string): Promise<void> {
  await rpc.call('voice.removeLocal', { id });
  speechModelRevision.value++;
  await refreshLocalModels();
}

/** What a device that cannot speak says while the PC's voice is on its way. */
export function voiceDownloadText(): string | undefined {
  const pull = runningPull('tts');
  if (!pull) return undefined;
  const percent = pullPercent(pull);
  const left = pull.state === 'unpacking' || percent >= 80 ? 'almost ready' : `${percent} %, a few minutes`;
  return `The voice is still downloading (${left}) – until then answers show as text`;
}

/** Why dictation has to wait. Nothing as soon as there may be a way to hear. */
export function sttDownloadProblem(): string | undefined {
  watchSpeechPulls();
  const pull = runningPull('stt');
  if (!pull || mayHear()) return undefined;
  return pull.state === 'unpacking' ? 'Speech model unpacking…' : `Speech model downloading ${pullPercent(pull)} %`;
}

function runningPull(purpose: SpeechPurpose): SpeechPull | undefined {
  return [...speechPulls.value.values()].find((pull) => isRunning(pull) && localSpeechModel(pull.id, purpose));
}

function mayHear(): boolean {
  const { voice, routing = {} } = settingsValue.value ?? {};
  if (voice?.localStt) return true;
  if (routingOf(routing, 'stt') === 'off') return false;
  const hasPlan = accountList.value.some((account) => account.provider === 'codex' && accountReady(account));
  const hears = ({ available, functions, caps }: CatalogModel) =>
    available && (functions?.includes('stt') || caps.audioIn);
  return (hasPlan && sttViaPlan(routing)) || modelList.value.some(hears);
}

function notePull(pull: SpeechPull): void {
  speechPulls.value = new Map(speechPulls.value).set(pull.id, pull);
  if (isPulling(pull.id)) return;
  speechModelRevision.value++;
  void refreshLocalModels();
}
