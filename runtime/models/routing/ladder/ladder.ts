import { closestEffort, type Effort, raiseEffort } from '../../../../common/models/effort-levels.ts';
import { tierIndex } from '../../../../common/models/model-tiers.ts';
import { categoryEffort } from '../../../../common/models/work-categories.ts';
import { agentRole } from '../../../../common/org/agent-role.ts';
import { categoryStrength, relativeCost } from '../../../../common/records/catalog-model.ts';
import type { Route } from '../../../../common/records/route.ts';
import { oneLine } from '../../../../common/text/cut-text.ts';
import { fastHelperChoice, medianText } from '../helper/fast-helper-choice.ts';
import { helperDefaultRoute } from '../helper/helper-default.ts';
import { asksForEffort } from '../model-stance.ts';
import { type Pin, pinSourceWords } from '../policy/effective-policy.ts';
import type { Entry } from '../pool/candidate-pool.ts';
import { needRaisedText, needRules, pickForNeed } from '../pool/needs.ts';
import { type Scoring, topRanked } from '../pool/ranking.ts';
import { targetTier, tierPick, topTierOnly } from '../pool/tier-pick.ts';
import type { ModelStance } from '../route-request.ts';
import { boundFailure } from '../why/bound-failure.ts';
import { faultWords, namedModelWhy, paidOnlyWords, refusalWords } from '../why/named-model-why.ts';
import { routeFailure } from '../why/route-failure.ts';
import { type Choice, entriesOf, reasonOf, type Step, type Weighing } from './weighing.ts';

const alternativeCount = 3;
const continuesText = 'continues on my model';

/** The first step that answers decides. */
const ladder: Step[] = [
  pickedModel,
  sessionGoesOn,
  pinFirst,
  askedNeed,
  askedModel,
  askedModelCannotRun,
  pinAfterAsk,
  modelInSettings,
  helperDefault,
  capByPinCost,
  helperRules,
  keepCurrentModel,
  agentRules,
];

export function climbLadder(weighing: Weighing): Route {
  for (const step of ladder) {
    const choice = step(weighing);
    if (choice) return answerWith(weighing, choice);
  }
  throw weighing.bond ? boundFailure(weighing, weighing.bond) : routeFailure(weighing);
}

/** A person who picks a model for their words has decided: it answers, or they are asked. */
function pickedModel(weighing: Weighing): Choice | undefined {
  const { bond, pool, current } = weighing;
  if (bond?.by !== 'pick') return undefined;
  const entry = bond.model && pool.access.entryOf(bond.model);
  if (!entry) throw boundFailure(weighing, bond);
  return { entry, by: 'pin', reason: reasonOf(weighing, 'picked for this'), keepEffort: bond.model === current.model };
}

/** A change of model within a session would have the new one read the whole context again. */
function sessionGoesOn(weighing: Weighing): Choice | undefined {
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

function pinFirst(weighing: Weighing): Choice | undefined {
  return weighing.asked ? undefined : tryPin(weighing, weighing.policy.pin, { strict: false });
}

function askedNeed(weighing: Weighing): Choice | undefined {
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

function askedModel(weighing: Weighing): Choice | undefined {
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
function askedModelCannotRun(weighing: Weighing): Choice | undefined {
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

function pinAfterAsk(weighing: Weighing): Choice | undefined {
  return weighing.asked ? tryPin(weighing, weighing.policy.pin, { strict: false }) : undefined;
}

function modelInSettings(weighing: Weighing): Choice | undefined {
  return tryPin(weighing, weighing.settingsModel, { strict: !weighing.isHelper });
}

function helperDefault(weighing: Weighing): Choice | undefined {
  const pin = weighing.isHelper ? helperDefaultRoute(weighing.request, weighing.pool) : undefined;
  const choice = pin && tryPin(weighing, pin, { strict: true, accountIds: pin.accountIds });
  return choice && { ...choice, adjustEffort: () => pin.effort };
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

/** Whoever pinned a cheap model shall not be billed for a dear one while it is away. Answers nothing itself. */
function capByPinCost(weighing: Weighing): undefined {
  const { costCap, pool } = weighing;
  if (costCap === undefined) return;
  const capped = topTierOnly(pool.entries.filter(({ model }) => relativeCost(model) <= costCap));
  if (capped.length > 0) weighing.capped = capped;
}

function helperRules(weighing: Weighing): Choice | undefined {
  const { isHelper, scoring, medians, pool, pinNote } = weighing;
  const picked = isHelper ? fastHelperChoice(entriesOf(weighing), scoring, medians, pool.access.now) : undefined;
  if (!picked) return undefined;
  const { entry, median } = picked;
  const why = median === undefined ? fitWords(entry, scoring) : `measured fast (${medianText(median)})`;
  return { entry, by: pinNote ? 'fallback' : 'rules', reason: `${reasonOf(weighing)} · ${why}` };
}

function fitWords({ model }: Entry, { category, costMode }: Scoring): string {
  if (categoryStrength(model, category) >= 0.5) return 'strongest fit';
  if (costMode === 'economy') return 'best value';
  return costMode === 'best' && model.tier === 'frontier' ? 'top tier' : 'best fit';
}

/** An agent stays on its model, or moves to the model's successor, while that is of the tier it should run on. */
function keepCurrentModel(weighing: Weighing): Choice | undefined {
  const { request, current, pool, scoring, pinNote } = weighing;
  const { split, previous } = request;
  if (!current.model || previous?.standIn) return undefined;
  const entries = entriesOf(weighing);
  const entry = pool.entryFor(current.model, entries);
  if (!entry) return undefined;
  const aboveTarget = tierIndex(entry.model.tier) - tierIndex(targetTier(entries, leads(weighing), scoring.costMode));
  if (split ? split.fresh && aboveTarget > 0 : aboveTarget !== 0) return undefined;

  const isSame = entry.model === current.model;
  const staying = split?.fresh ? "my origin's model" : continuesText;
  const reason = reasonOf(weighing, isSame ? staying : `${entry.model.name} replaces ${current.model.name}`);
  return { entry, by: pinNote ? 'fallback' : 'previous', reason, keepEffort: isSame };
}

function agentRules(weighing: Weighing): Choice | undefined {
  const { pool, scoring, current, pinNote } = weighing;
  const isLeading = leads(weighing);
  const entries = entriesOf(weighing);
  const picked = tierPick(entries, scoring, isLeading);
  if (!picked) return undefined;
  const { entry, why } = picked;
  const whole = pool.whole();
  const atBest = whole === entries ? entry : (tierPick(whole, scoring, isLeading)?.entry ?? entry);
  return {
    entry,
    by: pinNote ? 'fallback' : 'rules',
    reason: reasonOf(weighing, why),
    keepEffort: entry.model === current.model,
    standIn: atBest.model !== entry.model,
  };
}

function leads({ services, request: { agent, split } }: Weighing): boolean {
  return !split && agentRole(agent, services.agents.reportsOf(agent.id)) === 'manager';
}

function answerWith(weighing: Weighing, choice: Choice): Route {
  const { request, scoring, current, note, pinNote, bound } = weighing;
  const { previous } = request;
  const { model, payer } = choice.entry;
  const { effort, effortBy, unweighed } = effortChoice(weighing, choice);
  const supported = closestEffort(effort, model.efforts);
  const isRequested = effortBy === 'request';
  const isAdjusted = choice.adjustEffort !== undefined;
  const reason = [
    note,
    pinNote,
    choice.reason,
    isRequested && (choice.by !== 'request' || previous?.by) && effortRequestText(previous),
    unweighed && !isAdjusted && 'not weighed · effort medium',
  ];
  const isAway = current.model !== undefined && !current.entry;
  const standIn = isAway || (choice.standIn ?? (model === current.model && previous?.standIn));
  const ranked = topRanked(entriesOf(weighing), scoring, alternativeCount + 1).filter((other) => other.model !== model);
  return {
    modelId: model.id,
    engine: model.engine,
    accountId: payer.account.id,
    effort: closestEffort(choice.adjustEffort?.(supported) ?? supported, model.efforts),
    category: scoring.category,
    reason: reason.filter(Boolean).join(' · '),
    by: isRequested ? 'request' : choice.by,
    effortBy,
    ...(standIn && { standIn }),
    ...(bound && { bound }),
    ...(request.apart && { apart: true }),
    alternatives: ranked.slice(0, alternativeCount).map((other) => other.model.id),
  };
}

interface EffortChoice {
  effort: Effort;
  effortBy: Route['effortBy'];
  /** Nobody has given the effort a thought. */
  unweighed?: true;
}

/** The agent's own request beats its fixed effort; its companion's does not. */
function effortChoice(
  { request: { previous }, policy, scoring, isHelper }: Weighing,
  { keepEffort }: Choice,
): EffortChoice {
  const requested = asksForEffort(previous) ? previous?.effort : undefined;
  const yields = previous?.by === 'subconscious' && policy.agentEffort;
  if (requested && !yields) return { effort: requested, effortBy: 'request' };
  if (policy.agentEffort) return { effort: policy.agentEffort, effortBy: 'agent' };
  if (keepEffort && previous?.effort && (previous.category ?? scoring.category) === scoring.category) {
    return { effort: previous.effort, effortBy: 'previous' };
  }
  if (policy.defaultEffort) return { effort: policy.defaultEffort, effortBy: 'default' };
  if (isHelper) return { effort: categoryEffort(scoring.category), effortBy: 'default' };
  return { effort: 'medium', effortBy: 'default', unweighed: true };
}

function effortRequestText(stance: ModelStance | undefined): string {
  const why = oneLine(stance?.why ?? '');
  if (stance?.by === 'subconscious') return why ? `my subconscious: ${why}` : 'my subconscious';
  if (stance?.by === 'person') return 'effort picked for this';
  if (stance?.by === 'task') return why ? `effort from my task (${why})` : 'effort from my task';
  return 'effort requested by the agent';
}
