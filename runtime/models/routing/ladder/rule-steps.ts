import { tierIndex } from '../../../../common/models/model-tiers.ts';
import { agentRole } from '../../../../common/org/agent-role.ts';
import { categoryStrength } from '../../../../common/records/catalog-model.ts';
import { fastHelperChoice, medianText } from '../helper/fast-helper-choice.ts';
import type { Entry } from '../pool/candidate-pool.ts';
import type { Scoring } from '../pool/ranking.ts';
import { targetTier, tierPick } from '../pool/tier-pick.ts';
import { continuesText } from './asked-steps.ts';
import type { Choice, Weighing } from './weighing.ts';
import { entriesOf, reasonOf } from './weighing.ts';

// The steps that decide when nobody has named a model that can run.

export function helperRules(weighing: Weighing): Choice | undefined {
  const { isHelper, scoring, medians, pool, pinNote } = weighing;
  const picked = isHelper ? fastHelperChoice(entriesOf(weighing), scoring, medians, pool.access.now) : undefined;
  if (!picked) return undefined;
  const { entry, median } = picked;
  const why = median === undefined ? fitWords(entry, scoring) : `measured fast (${medianText(median)})`;
  return { entry, by: pinNote ? 'fallback' : 'rules', reason: `${reasonOf(weighing)} · ${why}` };
}

/** An agent stays on its model, or moves to the model's successor, while that is of the tier it should run on. */
export function keepCurrentModel(weighing: Weighing): Choice | undefined {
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

export function agentRules(weighing: Weighing): Choice | undefined {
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

function fitWords({ model }: Entry, { category, costMode }: Scoring): string {
  if (categoryStrength(model, category) >= 0.5) return 'strongest fit';
  if (costMode === 'economy') return 'best value';
  return costMode === 'best' && model.tier === 'frontier' ? 'top tier' : 'best fit';
}
