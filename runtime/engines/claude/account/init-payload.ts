import { asObject, isPlainObject, trimmed } from '../../../../common/json.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import { effortLevels } from '../../../../common/models/effort-levels.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';

const maxModels = 100;

export interface ModelEntry {
  /** Often an alias, such as "opus" or "default". */
  value: string;
  resolved?: string;
  name?: string;
  description?: string;
  efforts?: Effort[];
  supportsEffort?: boolean;
}

export interface InitPayload {
  models: ModelEntry[];
  account?: { email?: string; organization?: string; plan?: string };
}

/** The answer to the request "initialize". */
export function readInitPayload(payload: unknown): InitPayload | undefined {
  const { models, availableModels, account } = asObject(payload);
  const list = [models, availableModels].find(Array.isArray);
  if (!list && !isPlainObject(account)) return undefined;
  const { email, organization, subscriptionType, subscription_type } = asObject(account);
  return {
    models: (list ?? []).slice(0, maxModels).flatMap((entry) => readModelEntry(entry) ?? []),
    account: isPlainObject(account)
      ? {
          email: firstText(200, email),
          organization: firstText(200, organization),
          plan: firstText(40, subscriptionType, subscription_type),
        }
      : undefined,
  };
}

function readModelEntry(given: unknown): ModelEntry | undefined {
  const entry = typeof given === 'string' ? { value: given } : asObject(given);
  const value = firstText(160, entry.value, entry.id, entry.model);
  if (!value) return undefined;
  const levels = entry.supportedEffortLevels ?? entry.supported_effort_levels ?? entry.efforts;
  const words = Array.isArray(levels) ? levels.map((word) => (word === 'minimal' ? 'low' : word)) : [];
  const efforts = effortLevels.filter((level) => level !== 'none' && words.includes(level));
  return {
    value,
    resolved: firstText(160, entry.resolvedModel),
    name: firstText(120, entry.displayName, entry.display_name, entry.name),
    description: firstText(300, entry.description),
    efforts: efforts.length > 0 ? efforts : undefined,
    supportsEffort: [entry.supportsEffort, entry.supports_effort].find((flag) => typeof flag === 'boolean'),
  };
}

function firstText(max: number, ...values: unknown[]): string | undefined {
  return firstChars(values.map(trimmed).find(Boolean) ?? '', max) || undefined;
}
