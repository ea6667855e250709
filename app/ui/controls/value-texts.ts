import type { Effort } from '../../../common/models/effort-levels.ts';

const effortLabels: Record<string, string> = {
  none: 'None',
  low: 'Low',
  medium: 'Medium',
  high: 'High',
  xhigh: 'Extra high',
  max: 'Max',
} satisfies Record<Effort, string>;

export function effortLabel(effort: string): string {
  return effortLabels[effort] ?? effort;
}

/** "$1,204.50", "$0.03", "<$0.01" */
export function usdText(usd: number): string {
  return usd > 0 && usd < 0.005 ? '<$0.01' : usd.toLocaleString('en-US', { style: 'currency', currency: 'USD' });
}
