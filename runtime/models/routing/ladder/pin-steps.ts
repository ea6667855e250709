import { relativeCost } from '../../../../common/records/catalog-model.ts';
import { helperDefaultRoute } from '../helper/helper-default.ts';
import type { Pin } from '../policy/effective-policy.ts';
import { topTierOnly } from '../pool/tier-pick.ts';
import { boundFailure } from '../why/bound-failure.ts';
import { faultWords, paidOnlyWords, refusalWords } from '../why/named-model-why.ts';
import type { Choice, Weighing } from './weighing.ts';
import { reasonOf } from './weighing.ts';

// The steps that try a model which somebody named beforehand.

export const pinSourceWords: Record<Pin['source'], string> = {
  agent: 'my start model',
  settings: 'the Work model in Settings',
  decision: 'the Decisions model in Settings',
  helper: 'helper default',
};

/** A person who picks a model for their words has decided: it answers, or they are asked. */
export function pickedModel(weighing: Weighing): Choice | undefined {
  const { bond, pool, current } = weighing;
  if (bond?.by !== 'pick') return undefined;
  const entry = bond.model && pool.access.entryOf(bond.model);
  if (!entry) throw boundFailure(weighing, bond);
  return { entry, by: 'pin', reason: reasonOf(weighing, 'picked for this'), keepEffort: bond.model === current.model };
}

export function pinFirst(weighing: Weighing): Choice | undefined {
  return weighing.asked ? undefined : tryPin(weighing, weighing.policy.pin, { strict: false });
}

export function pinAfterAsk(weighing: Weighing): Choice | undefined {
  return weighing.asked ? tryPin(weighing, weighing.policy.pin, { strict: false }) : undefined;
}

export function modelInSettings(weighing: Weighing): Choice | undefined {
  return tryPin(weighing, weighing.settingsModel, { strict: !weighing.isHelper });
}

export function helperDefault(weighing: Weighing): Choice | undefined {
  const pin = weighing.isHelper ? helperDefaultRoute(weighing.request, weighing.pool) : undefined;
  const choice = pin && tryPin(weighing, pin, { strict: true, accountIds: pin.accountIds });
  return choice && { ...choice, adjustEffort: () => pin.effort };
}

/** Whoever pinned a cheap model shall not be billed for a dear one while it is away. Answers nothing itself. */
export function capByPinCost(weighing: Weighing): undefined {
  const { costCap, pool } = weighing;
  if (costCap === undefined) return;
  const capped = topTierOnly(pool.entries.filter(({ model }) => relativeCost(model) <= costCap));
  if (capped.length > 0) weighing.capped = capped;
}

/** `strict`: the policy's band holds too. A person's pin overrides it; the agent's own never does. */
function tryPin(
  weighing: Weighing,
  pin: Pin | undefined,
  { strict, accountIds }: { strict: boolean; accountIds?: string[] },
): Choice | undefined {
  if (!pin) return undefined;
  const { pool, current } = weighing;
  const model = weighing.find(pin.modelId);
  const isOutside = model && (strict || pin.self) && !pool.inBand(model);
  const fault = model ? (pool.unusable(model) ?? (isOutside ? 'policy' : undefined)) : 'unavailable';
  const entry = model && !fault ? pool.access.entryOf(model, accountIds) : undefined;
  if (entry) {
    const reason = reasonOf(weighing, pinSourceWords[pin.source]);
    return { entry, by: weighing.pinNote ? 'fallback' : 'pin', reason, keepEffort: model === current.model };
  }
  if (accountIds) return undefined;

  if (fault && fault !== 'unavailable') {
    weighing.pinNote ??= `pinned model unsuitable (${faultWords(weighing, fault)})`;
    return undefined;
  }
  if (model) weighing.costCap ??= relativeCost(model);
  const refusal = refusalWords(weighing, model);
  if (refusal) weighing.pinNote ??= `pinned model unavailable (${model?.name}: ${refusal})`;
  const paidOnly = model && paidOnlyWords(weighing, model);
  weighing.pinNote ??= paidOnly
    ? `pinned model unavailable (${model.name}: ${paidOnly}) – paid use is off (settings.json routing.allowPaidFallback)`
    : 'pinned model unavailable';
  return undefined;
}
