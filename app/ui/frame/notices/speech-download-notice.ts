import { localSpeechModel } from '../../../../common/models/helper-speech-models.ts';
import type { SpeechPurpose } from '../../../../common/models/local-speech-models.ts';
import type { SpeechPull } from '../../../../common/records/hearing.ts';
import {
  addNoticeProvider,
  type NoticeAction,
  noticePriority,
  type StatusNotice,
} from '../../controls/notices/notices.ts';
import { inFirstRun } from '../../data/settings.ts';
import { forgetPulls, isPulling, pullPercent, speechPulls, watchSpeechPulls } from '../../data/speech-models.ts';

const leads: Partial<Record<SpeechPurpose, string>> = {
  tts: 'Downloading the local voice',
  tagging: 'Downloading the sound recognizer',
};

/** Tells of the downloads that nobody asked for; the others show where they were started. */
export function startSpeechDownloadNotice(toModels: () => NoticeAction[]): () => void {
  watchSpeechPulls();
  return addNoticeProvider(() => {
    // The person is busy with something else, and the settings are not open to them yet.
    if (inFirstRun.value) return undefined;
    const pulls = [...speechPulls.value.values()].filter(({ auto }) => auto);
    const pull = pulls.find(({ id }) => isPulling(id)) ?? pulls.find(({ state }) => state === 'failed');
    return pull && { ...textsOf(pull), id: 'speech-download', priority: noticePriority.setup, actions: toModels() };
  });
}

function textsOf(pull: SpeechPull): Pick<StatusNotice, 'tone' | 'text' | 'detail' | 'onDismiss'> {
  const { label: name = pull.id, purpose = 'stt', note } = localSpeechModel(pull.id) ?? {};
  if (pull.state === 'failed') {
    return {
      tone: 'warn',
      text: pull.error || `${name} could not be downloaded.`,
      detail: `${name} can be downloaded again in Settings › Models.`,
      // All of them: without a network, the next one would only take its place.
      onDismiss: () => forgetPulls(({ auto, state }) => auto === true && state === 'failed'),
    };
  }
  const progress = pull.state === 'unpacking' ? 'unpacking…' : `${pullPercent(pull)} %`;
  const lead = leads[purpose] ?? 'Downloading the speech model';
  return { tone: 'info', text: `${lead} · ${name} ${progress}`, detail: note };
}
