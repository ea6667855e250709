import { signal } from '@preact/signals';
import { errorText } from '../../../common/errors.ts';
import type { SpeechModelOffer } from '../../../common/models/speech-model-offers.ts';
import type { LocalSpeechModels, SpeechPull } from '../../../common/records/hearing.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { runOrNotify, toastError } from '../controls/notices/toasts.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';
import { updateSettings } from './settings.ts';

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
  if (!watching) rpc.on('voice.pull', notePull);
  watching = true;
}

export function isPulling(id: string, pulls = speechPulls.value): boolean {
  const state = pulls.get(id)?.state;
  return state === 'downloading' || state === 'unpacking';
}

export function pullPercent({ done, total }: SpeechPull): number {
  return total > 0 ? Math.min(100, Math.floor((done / total) * 100)) : 0;
}

/** Downloads a model, which the runtime then chooses. */
export async function pullLocalModel(id: string): Promise<void> {
  watchSpeechPulls();
  if (isPulling(id)) return;
  const bytes = { id, done: 0, total: 0 };
  notePull({ ...bytes, state: 'downloading' });
  try {
    await rpc.call('voice.pullLocal', { id });
    if (isPulling(id)) notePull({ ...bytes, state: 'done' });
  } catch (error) {
    notePull({ ...bytes, state: 'failed', error: errorText(error) });
    toastError(error, 'Download failed');
  }
}

export async function chooseLocalModel({ id, purpose }: SpeechModelOffer): Promise<void> {
  const voice = purpose === 'stt' ? { localStt: id } : { localTts: id };
  await runOrNotify(() => updateSettings({ voice }), 'Could not save the choice');
}

function notePull(pull: SpeechPull): void {
  speechPulls.value = new Map(speechPulls.value).set(pull.id, pull);
  if (isPulling(pull.id)) return;
  speechModelRevision.value++;
  void refreshLocalModels();
}
