import { tierIndex } from '../../../../common/models/model-tiers.ts';
import type { WorkCategory } from '../../../../common/models/work-categories.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { categoryStrength, contextTokensOf } from '../../../../common/records/catalog-model.ts';
import type { CostMode } from '../../../../common/settings/choices.ts';
import type { NeedKind } from '../route-request.ts';
import type { Entry } from './candidate-pool.ts';
import type { Scoring } from './ranking.ts';
import { entryCost, topRanked } from './ranking.ts';

const leastStrength = -0.3;
const strongerStep = 0.1;
const longContextTokens = 400_000;
/** Keeps rounding errors from making equal figures differ. */
const hair = 1e-9;

/** `costMode`: how its candidates are ranked, where not as the agent's other turns. */
export const needRules: Record<NeedKind, { met: string; noFit: string; costMode?: CostMode }> = {
  stronger: { met: 'asked for a stronger model', noFit: 'no stronger model fits', costMode: 'best' },
  cheaper: { met: 'asked for a cheaper model', noFit: 'no cheaper model fits', costMode: 'economy' },
  faster: { met: 'asked for a faster model', noFit: 'no faster model fits', costMode: 'economy' },
  vision: { met: 'asked for a model that reads images', noFit: 'no model that reads images fits' },
  long_context: { met: 'asked for a longer context', noFit: 'no model with a longer context fits' },
};

export function needRaisedText(kind: NeedKind): string {
  return `${needRules[kind].noFit} · effort raised`;
}

/** Whether a route's reason says that the need was served. */
export function reasonShowsNeed(reason: string, kind: NeedKind): boolean {
  return reason.includes(needRules[kind].met) || reason.includes(needRaisedText(kind));
}

/** The entries that would serve the need better than the model `from`. */
function needCandidates(
  entries: readonly Entry[],
  kind: NeedKind,
  from: CatalogModel | undefined,
  category: WorkCategory,
): Entry[] {
  const others = entries.filter(({ model }) => model !== from);
  const decent = others.filter(({ model }) => categoryStrength(model, category) >= leastStrength);
  const tiersAbove = ({ model }: Entry) => tierIndex(model.tier) - tierIndex(from?.tier);
  switch (kind) {
    case 'stronger': {
      if (!from) return others;
      const step = Math.min(...decent.map(tiersAbove).filter((steps) => steps > 0));
      if (Number.isFinite(step)) return decent.filter((entry) => tiersAbove(entry) === step);
      const least = categoryStrength(from, category) + strongerStep - hair;
      return others.filter((entry) => tiersAbove(entry) === 0 && categoryStrength(entry.model, category) >= least);
    }
    case 'cheaper': {
      const own = entries.find(({ model }) => model === from);
      const cost = own ? entryCost(own) : (from?.relCost ?? Number.POSITIVE_INFINITY);
      return decent.filter((entry) => entryCost(entry) < cost - hair);
    }
    case 'faster':
      return decent.filter((entry) => entry.model.tier !== 'local' && (!from || tiersAbove(entry) < 0));
    case 'vision':
      return decent.filter(({ model }) => model.caps.vision === true);
    case 'long_context': {
      const toBeat = (from && contextTokensOf(from)) ?? longContextTokens - 1;
      return decent.filter(({ model }) => (contextTokensOf(model) ?? 0) > toBeat);
    }
  }
}

/** `raised`: nothing is stronger, so the agent stays on its model and thinks harder. */
export function pickForNeed(
  entries: readonly Entry[],
  { kind, from, named }: { kind: NeedKind; from?: CatalogModel; named?: CatalogModel },
  scoring: Scoring,
): { entry: Entry; raised: boolean } | undefined {
  const candidates = needCandidates(entries, kind, from, scoring.category);
  const costMode = needRules[kind].costMode ?? scoring.costMode;
  const entry = candidates.find(({ model }) => model === named) ?? topRanked(candidates, { ...scoring, costMode })[0];
  if (entry) return { entry, raised: false };
  const own = kind === 'stronger' ? entries.find(({ model }) => model === from) : undefined;
  return own && { entry: own, raised: true };
}
