import type { EachField } from '../columns.ts';
import { rulesByWord } from '../word-rules.ts';
import type { Run } from './run.ts';

/** "$0.042", "$1.20" */
export function dollars(amount: number): string {
  return `$${amount.toFixed(amount < 1 ? 3 : 2)}`;
}

export type RunUse = Pick<
  Run,
  | 'inputTokens'
  | 'outputTokens'
  | 'cachedTokens'
  | 'cacheWriteTokens'
  | 'modelCalls'
  | 'costUsd'
  | 'notionalUsd'
  | 'costBasis'
>;

export function addedUse(before: RunUse, later: RunUse): EachField<RunUse> {
  const sum = (name: Exclude<keyof RunUse, 'costBasis'>) => {
    const [one, other] = [before[name], later[name]];
    return one === undefined || other === undefined ? (one ?? other) : one + other;
  };
  const isUnpriced = [before, later].some(({ costBasis }) => costBasis === 'unpriced');
  return {
    inputTokens: sum('inputTokens'),
    outputTokens: sum('outputTokens'),
    cachedTokens: sum('cachedTokens'),
    cacheWriteTokens: sum('cacheWriteTokens'),
    modelCalls: sum('modelCalls'),
    costUsd: sum('costUsd'),
    notionalUsd: sum('notionalUsd'),
    costBasis: isUnpriced
      ? 'unpriced'
      : ((before.costUsd && !later.costUsd ? undefined : later.costBasis) ?? before.costBasis),
  };
}

/**
 * An answer or a part of split work as one run. What was cut off and taken up again has a run for each start, the oldest first
 * here: the time and all that was used are those of them together, the rest is that of the newest.
 */
export function wholeRun(runs: readonly Run[]): Run | undefined {
  const newest = runs.at(-1);
  return newest && { ...newest, ...runs.reduce<RunUse>(addedUse, {}), startedAt: runs[0]?.startedAt };
}

type Cost = Pick<Run, 'costUsd' | 'notionalUsd'>;

const charged = ({ costUsd }: Cost) => (costUsd === undefined ? '' : dollars(costUsd));
const estimated = (cost: Cost) => charged(cost) && `≈ ${charged(cost)}`;

/** From what it is known, and what is said of it. */
const costTexts = {
  free: () => '',
  /** What it would have cost without the plan. */
  plan: ({ notionalUsd }: Cost) =>
    notionalUsd === undefined ? 'plan, no charge' : `${dollars(notionalUsd)} · plan, no charge`,
  /** The service has said it. */
  reported: charged,
  /** By the prices that came with the app, or those that its service lists. */
  priors: estimated,
  list: estimated,
  /** All of it or a part: what is known is the least. */
  unpriced: (cost: Cost) => (cost.costUsd ? `more than ${charged(cost)}` : 'unpriced'),
} satisfies Record<string, (cost: Cost) => string>;

export type CostBasis = keyof typeof costTexts;

const textBy = rulesByWord<CostBasis, (cost: Cost) => string>(costTexts, charged);

export function runCostText({ costBasis = 'reported', ...cost }: Cost & Pick<Run, 'costBasis'>): string {
  return textBy(costBasis)(cost);
}
