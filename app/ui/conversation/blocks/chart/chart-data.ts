import type { BlockOf } from '../../../../../common/blocks/block.ts';
import { cellText } from '../../../../../common/blocks/values/loose-values.ts';
import { compactNumber, finiteOr0 } from './chart-scale.ts';

export interface ChartData {
  categories: string[];
  /** `from` and `to` are where each value begins and ends on the axis. */
  series: { name: string; points: { value: number; from: number; to: number }[] }[];
  numberText(value: number): string;
}

/** A longer unit stands under the chart instead of behind every number. */
export const maxUnitChars = 3;

export function chartData({ kind, data, x, y, stacked, unit = '' }: BlockOf<'chart'>): ChartData {
  const stacks = stacked && (kind === 'bar' || kind === 'area');
  const sums = data.map(() => 0);
  const series = [y].flat().map((name) => ({
    name,
    points: data.map((row, place) => {
      const value = finiteOr0(row[name]);
      const from = stacks ? (sums[place] ?? 0) : 0;
      sums[place] = from + value;
      return { value, from, to: from + value };
    }),
  }));
  const suffix = unit.length <= maxUnitChars ? unit : '';
  return {
    categories: data.map((row) => cellText(row[x])),
    series,
    numberText: (value) => compactNumber(value) + suffix,
  };
}
