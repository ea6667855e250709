import { raiseEffort } from '../../../../common/models/effort-levels.ts';
import { tierIndex } from '../../../../common/models/model-tiers.ts';
import { relativeCost } from '../../../../common/records/catalog-model.ts';
import { needRaisedText, needRules, pickForNeed } from '../pool/needs.ts';
import { topRanked } from '../pool/ranking.ts';
import { topTierOnly } from '../pool/tier-pick.ts';
import { namedModelWhy } from '../why/named-model-why.ts';
import type { Choice, Weighing } from './weighing.ts';
import { reasonOf } from './weighing.ts';

// The steps that follow what the agent is on, or has asked for.

export const continuesText = 'continues on my model';

/** A change of model within a session would have the new one read the whole context again. */
export function sessionGoesOn(weighing: Weighing): Choice | undefined {
  const { request, isHelper, current, asked, policy, settingsModel } = weighing;
  if (request.boundary !== false || isHelper || !current.id) return undefined;
  if (!current.entry) {
    const why = namedModelWhy(weighing, current.model, { settled: true });
    weighing.note = `${current.model?.name ?? 'my model'} cannot run now – ${why}`;
    return undefined;
  }
  if (request.previous?.now) return undefined;
  const next = weighing.find(asked ? request.previous?.modelId : (policy.pin ?? settingsModel)?.modelId);
  const waits = next && next !== current.model ? `${next.name} from my next context` : undefined;
  return { entry: current.entry, by: 'previous', reason: reasonOf(weighing, continuesText, waits), keepEffort: true };
}

export function askedNeed(weighing: Weighing): Choice | undefined {
  const { request, isHelper, pool, policy, scoring, current } = weighing;
  const { need, modelId, asked } = request.previous ?? {};
  if (!need || isHelper) return undefined;
  const from = weighing.find(need.from) ?? current.model;
  const picked = pickForNeed(pool.entries, { kind: need.kind, from, named: weighing.find(modelId) }, scoring);
  if (!picked) {
    weighing.note = needRules[need.kind].noFit;
    return undefined;
  }
  const { entry, raised } = picked;
  const raises = raised && !policy.agentEffort && asked === 'model';
  return {
    entry,
    by: 'request',
    reason: reasonOf(weighing, raised ? needRaisedText(need.kind) : needRules[need.kind].met),
    keepEffort: entry.model === from,
    adjustEffort: raises ? (effort) => raiseEffort(effort, entry.model.efforts) : undefined,
  };
}

export function askedModel(weighing: Weighing): Choice | undefined {
  const { request, asked, pool } = weighing;
  if (!asked || request.previous?.need) return undefined;
  const model = weighing.find(request.previous?.modelId);
  const own = model && tierIndex(model.tier) >= pool.tierFloor ? pool.runs(model) : undefined;
  if (own) return { entry: own, by: 'request', reason: reasonOf(weighing, 'requested by the agent'), keepEffort: true };

  const name = model?.name ?? (request.previous?.modelId || 'a model');
  weighing.note = `asked for ${name} – ${namedModelWhy(weighing, model, { settled: false })}`;
  const entry = model && pool.entryFor(model);
  return (
    entry && { entry, by: 'request', reason: reasonOf(weighing, `${entry.model.name} stands in`), keepEffort: true }
  );
}

/** The agent stays where it is; without a model of its own it gets one at least as strong, and no dearer. */
export function askedModelCannotRun(weighing: Weighing): Choice | undefined {
  const { request, asked, current, pool, scoring } = weighing;
  if (!asked || request.previous?.need) return undefined;
  if (current.entry) {
    return { entry: current.entry, by: 'previous', reason: reasonOf(weighing, continuesText), keepEffort: true };
  }
  const wanted = weighing.find(request.previous?.modelId);
  if (!wanted) return undefined;
  const asGood = pool.entries.filter(
    ({ model }) => relativeCost(model) <= relativeCost(wanted) && tierIndex(model.tier) >= tierIndex(wanted.tier),
  );
  const [entry] = topRanked(topTierOnly(asGood), { ...scoring, costMode: 'best' });
  return entry && { entry, by: 'request', reason: `${reasonOf(weighing)} · strongest stand-in` };
}
