import type { Effort } from '../../../../../../common/models/effort-levels.ts';
import { effortLevels } from '../../../../../../common/models/effort-levels.ts';
import { neverStrength } from '../../../../../../common/models/work-categories.ts';
import type { CatalogModel } from '../../../../../../common/records/catalog-model.ts';
import { categoryStrength } from '../../../../../../common/records/catalog-model.ts';
import type { ChatSettings } from '../../../../../../common/records/conversation.ts';
import { isFoundIn } from '../../../../../../common/text/fold-text.ts';
import { presentTexts } from '../../../../../../common/text/present-texts.ts';

/** No model means "Auto", which also gives effort and temperature back to the router. */
export function chosenModel(agentId: string, modelId?: string): ChatSettings {
  return modelId
    ? { models: {}, modelHints: { [agentId]: modelId } }
    : { models: {}, modelHints: {}, efforts: {}, temperatures: {} };
}

export function modelDetail({ source, id, available, refused }: CatalogModel): string {
  const why = refused ? 'Refused by its service' : 'Unavailable';
  return presentTexts([!available && why, source, id]).join(' · ');
}

/** Older versions are found only by a search, and stand last. */
export function listedModels(
  models: readonly CatalogModel[],
  chosenId: string | undefined,
  query: string,
): CatalogModel[] {
  return models
    .filter((model) => model.id === chosenId || (isChatModel(model) && (query || !model.newer)))
    .filter((model) => isFoundIn(query, model.name, modelDetail(model)))
    .sort((a, b) => Number(Boolean(a.newer)) - Number(Boolean(b.newer)));
}

/** The model's own levels, unless they would hide the one that is set. */
export function offeredEfforts(model: CatalogModel | undefined, effort: string | undefined): Effort[] {
  const own = model?.efforts.filter((level) => level !== 'none') ?? [];
  return own.some((level) => !effort || level === effort) ? own : effortLevels.slice(1);
}

export function isChatModel(model: CatalogModel): boolean {
  return !model.functions?.length && categoryStrength(model, 'chat') > neverStrength;
}
