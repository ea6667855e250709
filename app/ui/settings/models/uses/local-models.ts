import { fitTexts } from '../../../../../common/models/memory-fit.ts';
import type { ModelUse } from '../../../../../common/models/model-uses.ts';
import { functionOfUse } from '../../../../../common/models/model-uses.ts';
import type { SpeechModelOffer } from '../../../../../common/models/speech-model-offers.ts';
import type { SelectOption } from '../../../controls/select/option-list.tsx';
import { isPulling, pullPercent, pullText, speechPulls } from '../../../data/speech-models.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import type { UseFacts } from './use-options.ts';

// What the row of a use shows of this PC's speech models.

/** A call on this PC needs a model that hears. */
export function localModelsFor(use: ModelUse, { speechModels }: UseFacts): SpeechModelOffer[] {
  const purpose = use === 'voice' ? 'stt' : functionOfUse(use);
  return speechModels.filter((model) => model.purpose === purpose);
}

export function localModelOption({ id, label, installed, downloadMb, fit }: SpeechModelOffer): SelectOption {
  return {
    value: id,
    label,
    hint: pcText(`${installed ? 'On this PC' : `${downloadMb} MB download`} · ${fitTexts[fit]}`),
  };
}

/** What a pick of "This PC" stores. */
export function thisPcValue(use: ModelUse, facts: UseFacts): string {
  const models = use === 'voice' ? [] : localModelsFor(use, facts);
  const downloaded = models.filter(({ installed }) => installed);
  const { localStt, localTts } = facts.settings.voice;
  const chosen = downloaded.find(({ id }) => id === localStt || id === localTts);
  return (chosen ?? downloaded[0] ?? models.find(({ recommended }) => recommended) ?? models[0])?.id ?? 'local';
}

/** The download for this use that runs, else one that failed, with the words for the row. */
export function downloadOf(use: ModelUse, facts: UseFacts): { hint: string; percent?: number } | undefined {
  const pulls = localModelsFor(use, facts).flatMap(({ id, label, installed }) => {
    const pull = speechPulls.value.get(id);
    return pull ? [{ ...pull, label, installed }] : [];
  });
  const running = pulls.find(({ id }) => isPulling(id));
  if (running) return { percent: pullPercent(running), hint: `${pullText(running)} · ${running.label}` };
  const failed = pulls.find(({ state, installed }) => state === 'failed' && !installed);
  return failed && { hint: failed.error || `${failed.label} could not be downloaded.` };
}
