import { dropUndefined, type EachField } from '../../../../common/columns.ts';
import { isPlainObject } from '../../../../common/json.ts';
import { type Effort, normalizeEffort, normalizeEfforts } from '../../../../common/models/effort-levels.ts';
import { modelKey } from '../../../../common/models/model-family.ts';
import type { ModelCaps } from '../../../../common/records/catalog-model.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';

/** One model that an account offers. */
export interface OfferedModel extends Pick<ModelCaps, 'vision' | 'audioIn' | 'contextTokens' | 'passedOn' | 'uses'> {
  model: string;
  name: string;
  efforts: Effort[];
  defaultEffort?: Effort;
}

export const maxModelNameLength = 200;
const maxListedModels = 500;
const hiddenName = /^orpheus[-_]|prompt-guard|llama-guard|safeguard|^lyria-realtime|^gemini-.*transcribe/;

/** What is worth keeping of a server's list of models. */
export function cleanListing(listed: readonly unknown[]): OfferedModel[] {
  const kept = new Map<string, OfferedModel>();
  for (const { model, name, hidden, efforts, defaultEffort, vision, audioIn, contextTokens, passedOn } of listed.filter(
    isPlainObject,
  )) {
    if (kept.size === maxListedModels) break;
    if (typeof model !== 'string' || !model.trim() || model.length > maxModelNameLength) continue;
    if (hidden || kept.has(model) || hiddenName.test(modelKey(model))) continue;
    const offered: OfferedModel = {
      model,
      name: typeof name === 'string' && name ? firstChars(name, maxModelNameLength) : model,
      efforts: normalizeEfforts(efforts),
      defaultEffort: normalizeEffort(defaultEffort),
      vision: typeof vision === 'boolean' ? vision : undefined,
      audioIn: typeof audioIn === 'boolean' ? audioIn : undefined,
      contextTokens: typeof contextTokens === 'number' && Number.isFinite(contextTokens) ? contextTokens : undefined,
      passedOn: passedOn === true ? passedOn : undefined,
    } satisfies EachField<Omit<OfferedModel, 'uses'>>;
    kept.set(model, dropUndefined(offered));
  }
  return [...kept.values()];
}
