import { asObject, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { closestEffort, type Effort, effortLevels } from '../../../../common/models/effort-levels.ts';
import type { ListingEntry } from '../api-engine.ts';

export interface EffortProfile {
  efforts: Effort[];
  defaultEffort?: Effort;
  /** Whose fields carry the effort. Without one, none is sent. */
  wire?: 'openrouter' | 'deepseek';
}

export const noEfforts: EffortProfile = { efforts: ['none'] };

const deepSeekLevels: Effort[] = ['low', 'high', 'max'];
const deepSeekWithoutThinking = ['deepseek-flash', 'deepseek-v4-pro'];

/** What a provider's listing says about a model's efforts. */
export function effortProfile(provider: string, entry: ListingEntry): EffortProfile {
  if (provider === 'openrouter' && isPlainObject(entry.reasoning)) return openRouterProfile(entry.reasoning);
  return provider === 'deepseek' ? deepSeekProfile(entry) : noEfforts;
}

export function effortRequestFields({ wire, efforts }: EffortProfile, asked: Effort): JsonObject {
  if (!wire) return {};
  const effort = closestEffort(asked, efforts);
  if (wire === 'openrouter') return { reasoning: { effort } };
  return effort === 'none' ? { thinking: { type: 'disabled' } } : { reasoning_effort: effort };
}

function openRouterProfile(reasoning: JsonObject): EffortProfile {
  const named = reasoning.supported_efforts === null ? effortLevels : reasoning.supported_efforts;
  const efforts = among(named, effortLevels).filter((level) => level !== 'none' || reasoning.mandatory !== true);
  if (efforts.length === 0) return noEfforts;
  const wanted = reasoning.default_enabled === false && efforts.includes('none') ? 'none' : reasoning.default_effort;
  return { efforts, defaultEffort: efforts.find((level) => level === wanted), wire: 'openrouter' };
}

function deepSeekProfile({ id, effort }: ListingEntry): EffortProfile {
  const { supported_levels: named, default_level: wanted } = asObject(effort);
  const levels = among(named, deepSeekLevels);
  if (levels.length === 0) return noEfforts;
  const efforts: Effort[] = deepSeekWithoutThinking.includes(id) ? ['none', ...levels] : levels;
  return { efforts, defaultEffort: levels.find((level) => level === wanted), wire: 'deepseek' };
}

function among(named: unknown, levels: readonly Effort[]): Effort[] {
  return Array.isArray(named) ? levels.filter((level) => named.includes(level)) : [];
}
