import type { Run } from './run.ts';

/** "$0.042", "$1.20" */
export function dollars(amount: number): string {
  return `$${amount.toFixed(amount < 1 ? 3 : 2)}`;
}

/** What a run cost, or would have cost without its plan. */
export function runCostText({ costBasis, costUsd, notionalUsd }: Pick<Run, 'costBasis' | 'costUsd' | 'notionalUsd'>) {
  switch (costBasis) {
    case 'plan':
      return notionalUsd === undefined ? 'plan, no charge' : `${dollars(notionalUsd)} · plan, no charge`;
    case 'unpriced':
      return 'unpriced';
    case 'free':
      return '';
    default: {
      const estimated = costBasis === 'list-price' || costBasis === 'prior-price';
      return costUsd === undefined ? '' : `${estimated ? '≈ ' : ''}${dollars(costUsd)}`;
    }
  }
}
