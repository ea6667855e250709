import { attempt } from '../../../../common/attempt.ts';
import { eachField } from '../../../../common/columns.ts';
import { throwBadRequest } from '../../../../common/errors.ts';
import { asObject, isGiven, isPlainObject } from '../../../../common/json.ts';
import { normalizeEffort } from '../../../../common/models/effort-levels.ts';
import type { ModelPolicy } from '../../../../common/models/model-policy.ts';
import { modelTiers, tierIndex } from '../../../../common/models/model-tiers.ts';
import { costModes } from '../../../../common/settings/choices.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';

const controlCharacters = /[\x00-\x1f\x7f]/g;
const isUnset = (value: unknown) => !isGiven(value) || value === '';

export function validatePolicy(value: unknown): ModelPolicy {
  if (!isGiven(value)) return {};
  if (!isPlainObject(value)) throwBadRequest('Enter a valid model policy.');
  const pin = readModel(value.pin, 'the pinned model');
  const effort =
    isUnset(value.effort) || value.effort === 'auto'
      ? undefined
      : (normalizeEffort(value.effort) ?? throwBadRequest('Choose a valid effort.'));
  const floorTier = readChoice(value.floorTier, modelTiers, 'Choose a valid lowest tier.');
  const ceilingTier = readChoice(value.ceilingTier, modelTiers, 'Choose a valid highest tier.');
  if (ceilingTier && tierIndex(floorTier) > tierIndex(ceilingTier)) {
    throwBadRequest('The lowest allowed tier is above the highest allowed tier.');
  }
  return eachField({
    pin,
    effort,
    floorTier,
    ceilingTier,
    costMode: readChoice(value.costMode, costModes, 'Choose economy, balanced or best.'),
    prefer: readModels(value.prefer, 'preferred models'),
    avoid: readModels(value.avoid, 'avoided models'),
    pinBy: readPinBy(value.pinBy),
  });
}

/**
 * As it was stored, perhaps by another version. What cannot be read is left out by itself: with the pin to a model at home,
 * the agent's words would leave the person's network.
 */
export function storedPolicy(value: unknown): ModelPolicy {
  const parts = Object.entries(asObject(value)).map(([name, part]) => attempt(() => validatePolicy({ [name]: part })));
  const { floorTier, ...policy }: ModelPolicy = Object.assign({}, ...parts);
  // A floor above the ceiling gives way: it would cost more than the person allowed.
  return attempt(() => validatePolicy({ ...policy, floorTier })) ?? policy;
}

function readChoice<Choice>(value: unknown, choices: readonly Choice[], refusal: string): Choice | undefined {
  return isUnset(value) ? undefined : (choices.find((choice) => choice === value) ?? throwBadRequest(refusal));
}

function readModel(value: unknown, what: string): string | undefined {
  if (isUnset(value)) return undefined;
  if (typeof value !== 'string' || value.length > 200 || value.search(controlCharacters) >= 0) {
    throwBadRequest(`Enter a valid model for ${what}.`);
  }
  const model = value.trim();
  return model && model !== 'auto' ? model : undefined;
}

function readModels(value: unknown, what: string): string[] | undefined {
  if (!isGiven(value)) return undefined;
  if (!Array.isArray(value) || value.length > 50) throwBadRequest(`Enter a valid list of models for ${what}.`);
  const models = new Set(value.flatMap((item) => readModel(item, what) ?? []));
  return models.size > 0 ? [...models] : undefined;
}

function readPinBy(value: unknown): ModelPolicy['pinBy'] {
  const { name, at, self } = asObject(value);
  if (typeof name !== 'string' || typeof at !== 'number' || !Number.isFinite(at)) return undefined;
  const shown = firstChars(name.replace(controlCharacters, ' ').trim(), 80);
  return shown ? { name: shown, at, ...(self === true && { self }) } : undefined;
}
