import type { Effort } from '../../../../../../common/models/effort-levels.ts';
import { effortLevels } from '../../../../../../common/models/effort-levels.ts';
import { neverStrength } from '../../../../../../common/models/work-categories.ts';
import type { CatalogModel } from '../../../../../../common/records/catalog-model.ts';
import { categoryStrength } from '../../../../../../common/records/catalog-model.ts';
import type { ChatSettings } from '../../../../../../common/records/conversation.ts';
import { isFoundIn } from '../../../../../../common/text/fold-text.ts';
import { presentTexts } from '../../../../../../common/text/present-texts.ts';

/** A map of the chat's settings with one agent's entry set, or without it. */
export function withAgent<Value>(
  map: Record<string, Value> | undefined,
  agentId: string,
  value?: Value,
): Record<string, Value> {
  const { [agentId]: _, ...others } = map ?? {};
  return value === undefined ? others : { ...others, [agentId]: value };
}

/** No model means "Auto", which also gives effort and temperature back to the router. */
export function setChatModel(settings: ChatSettings, agentId: string, modelId?: string): ChatSettings {
  const { models, modelHints, efforts, temperatures } = settings;
  const choice = { models: withAgent(models, agentId), modelHints: withAgent(modelHints, agentId, modelId) };
  if (modelId) return choice;
  const hadTemperature = temperatures?.[agentId] !== undefined;
  return {
    ...choice,
    efforts: withAgent(efforts, agentId),
    ...(hadTemperature && { temperatures: withAgent(temperatures, agentId) }),
  };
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
