import { type CatalogModel, categoryStrength } from '../records/catalog-model.ts';
import { compareText } from '../text/compare-text.ts';
import { functionOfUse, type MediaFunction, type ModelUse } from './model-uses.ts';
import { neverStrength } from './work-categories.ts';

export function isRealtimeModel(model: string): boolean {
  return (
    /(?:^|[-_.:/])realtime(?:[-_.]|$)/i.test(model) ||
    /^(?:models\/)?gemini.*(?:[-_.]live(?:[-_.]|$)|native-audio)/i.test(model)
  );
}

function servesVoice({ model }: CatalogModel): boolean {
  return isRealtimeModel(model) && !/transcribe|translate/i.test(model);
}

export function isNonChatModel(model: CatalogModel): boolean {
  return Boolean(model.functions?.length) || categoryStrength(model, 'chat') <= neverStrength;
}

/** A general model, fit for turns and small decisions. */
export function servesWork(model: CatalogModel): boolean {
  return !isNonChatModel(model) && !isRealtimeModel(model.model);
}

function modelServesUse(model: CatalogModel, use: ModelUse): boolean {
  const wanted = functionOfUse(use);
  if (model.caps.uses?.some((declared) => functionOfUse(declared) === wanted)) return true;
  if (wanted === 'work' || wanted === 'decision') return servesWork(model);
  if (wanted === 'voice') return servesVoice(model);
  if (wanted === 'embeddings')
    return /embed|(?:^|\/)(?:bge|e5|gte)-/i.test(model.model) && !/rerank/i.test(model.model);
  return model.functions?.includes(wanted) ?? false;
}

/** The available models of a use, as a list to pick from. */
export function modelsForUse(use: ModelUse, models: readonly CatalogModel[]): CatalogModel[] {
  const byName = new Intl.Collator('en', { numeric: true }).compare;
  return models
    .filter((model) => model.available && modelServesUse(model, use))
    .sort((a, b) => compareText(a.provider, b.provider) || byName(a.name, b.name) || compareText(a.id, b.id));
}

/** The models to try for a media function: the one that the setting names, then the others, cheapest first. */
export function modelChoices(
  mediaFunction: MediaFunction,
  value: string,
  models: readonly CatalogModel[],
): { model: CatalogModel; source: 'settings' | 'auto' }[] {
  if (value === 'off') return [];
  const candidates = models.filter((model) => model.available && model.functions?.includes(mediaFunction));
  const named =
    candidates.find(({ id }) => id === value) ??
    candidates.find(({ provider, model }) => `${provider}:${model}` === value) ??
    candidates.find(({ model }) => value !== 'auto' && model === value);
  const others = candidates.filter((model) => model !== named).sort((a, b) => (a.relCost ?? 1) - (b.relCost ?? 1));
  return [
    ...(named ? [{ model: named, source: 'settings' as const }] : []),
    ...others.map((model) => ({ model, source: 'auto' as const })),
  ];
}
