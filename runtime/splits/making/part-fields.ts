import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { isGiven } from '../../../common/json.ts';
import { type Effort, effortLevels } from '../../../common/models/effort-levels.ts';
import type { SplitPart, SplitPick } from '../../../common/records/split.ts';
import { accountAccess } from '../../models/routing/pool/account-access.ts';
import type { Services } from '../../services.ts';
import { partNeeds } from '../split-limits.ts';

// Readers for what an agent says of a part. They refuse in words that it reads as its call's result.

const maxPicked = 100;
const maxItemId = 40;
const needsText =
  'needs says what its hardest step asks: check (its result can be held line by line against what is given), chain (a long way over many sources, cases or steps) or judgment (meaning, tone, a decision or edge cases that must hold).';

export function readText(value: unknown, label: string, max: number): string | undefined {
  if (!isGiven(value)) return undefined;
  if (typeof value !== 'string') throwBadRequest(`${label} must be text.`);
  const text = value.trim();
  if (text.length > max) throwBadRequest(`${label} is ${text.length} characters long; at most ${max}.`);
  return text || undefined;
}

export function requireText(value: unknown, label: string, max: number): string {
  if (!isGiven(value)) throwBadRequest(`${label} is missing.`);
  return readText(value, label, max) ?? throwBadRequest(`${label} is empty.`);
}

/** "cheap", "strong" or a model's id; nothing for the origin's model. */
export function readModel(services: Services, part: string, value: unknown): string | undefined {
  if (!isGiven(value) || value === '') return undefined;
  if (typeof value !== 'string') {
    throwBadRequest(`${part}: model must be same, cheap, strong or a model id from models.list.`);
  }
  const name = value.trim();
  const word = name.toLowerCase();
  if (word === 'same' || word === '') return undefined;
  if (word === 'cheap' || word === 'strong') return word;
  const model = services.catalog.index().resolveModel(name, accountAccess(services).byUsableAccount);
  if (typeof model !== 'string') return model.id;
  throw new OstrelError('not_found', `${part}: ${model} It also takes same, cheap or strong.`);
}

/** A part that knows only its brief runs on what its work asks for, not on its origin's model. */
export function readNeeds(part: string, value: unknown): string {
  if (!isGiven(value) || value === '') throwBadRequest(`${part} starts fresh: ${needsText}`);
  return partNeeds.find((need) => need === value) ?? throwBadRequest(`${part}: ${needsText}`);
}

export function readEffort(part: string, value: unknown): Effort | undefined {
  if (!isGiven(value) || value === '') return undefined;
  const effort = effortLevels.find((level) => level === value);
  return effort ?? throwBadRequest(`${part}: effort must be one of ${effortLevels.join(', ')}.`);
}

export function readTemperature(part: string, value: unknown): number | undefined {
  if (!isGiven(value)) return undefined;
  if (typeof value === 'number' && value >= 0 && value <= 2) return Math.round(value * 100) / 100;
  throwBadRequest(`${part}: temperature is a number from 0 to 2.`);
}

export function readPick(
  part: string,
  given: { hide?: unknown; hideBefore?: unknown; keep?: unknown },
): SplitPick | undefined {
  const hide = readItemIds(part, 'hide', given.hide);
  const keep = readItemIds(part, 'keep', given.keep);
  const hideBefore = readText(given.hideBefore, `${part}'s hideBefore`, maxItemId);
  if (!hide && !keep && !hideBefore) return undefined;
  return { ...(hide && { hide }), ...(hideBefore && { hideBefore }), ...(keep && { keep }) };
}

/** The parts that it waits for: earlier ones only, so no two can wait for each other. */
export function readAfter(part: string, idx: number, value: unknown): SplitPart['after'] {
  if (!isGiven(value)) return [];
  if (!Array.isArray(value)) throwBadRequest(`${part}: after must be a list of part numbers.`);
  const isEarlier = (number: unknown) => Number.isInteger(number) && Number(number) >= 1 && Number(number) < idx;
  if (!value.every(isEarlier)) {
    throwBadRequest(
      idx === 1
        ? `${part}: the first part waits for no other – leave its after out.`
        : `${part}: after names earlier parts only (#1–#${idx - 1}).`,
    );
  }
  return [...new Set<number>(value)].sort((a, b) => a - b);
}

function readItemIds(part: string, field: string, value: unknown): string[] | undefined {
  if (!isGiven(value)) return undefined;
  const isItemId = (id: unknown) => typeof id === 'string' && id.trim() !== '' && id.trim().length <= maxItemId;
  if (!Array.isArray(value) || (value.length <= maxPicked && !value.every(isItemId))) {
    throwBadRequest(`${part}: ${field} must be a list of item ids as context.list shows them.`);
  }
  if (value.length > maxPicked) {
    throwBadRequest(`${part}: ${field} names ${value.length} items; at most ${maxPicked}.`);
  }
  return value.length > 0 ? value.map((id: string) => id.trim()) : undefined;
}
