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
import { isPulling, pullPercent, speechPulls, watchSpeechPulls } from '../../data/speech-models.ts';

const leads: Partial<Record<SpeechPurpose, string>> = {
  tts: 'Downloading the local voice',
  tagging: 'Downloading the sound recognizer',
};

/**
 * Tells of the downloads that nobody asked for, while they run; the others show where they were started. One that fails
 * is no news to the person: the runtime tries again at a later start, and the page for models offers it.
 */
export function startSpeechDownloadNotice(toModels: () => NoticeAction[]): () => void {
  watchSpeechPulls();
  return addNoticeProvider(() => {
    // The person is busy with something else, and the settings are not open to them yet.
    if (inFirstRun.value) return undefined;
    const pull = [...speechPulls.value.values()].find(({ id, auto }) => auto && isPulling(id));
    return pull && { ...textsOf(pull), id: 'speech-download', priority: noticePriority.setup, actions: toModels() };
  });
}

function textsOf(pull: SpeechPull): Pick<StatusNotice, 'tone' | 'text' | 'detail'> {
  const { purpose = 'stt', note } = localSpeechModel(pull.id) ?? {};
  const progress = pull.state === 'unpacking' ? 'unpacking…' : `${pullPercent(pull)} %`;
  const lead = leads[purpose] ?? 'Downloading the speech model';
  return { tone: 'info', text: `${lead} · ${progress}`, detail: note };
}
