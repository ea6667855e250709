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
