import { clamp } from '../../../../../common/clamp.ts';

export interface AxisRange {
  min: number;
  max: number;
  step: number;
}

/** Beyond these sizes the arithmetic of an axis overflows. */
const [smallest, largest] = [1e-100, 1e100];

export function finiteOr0(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value) || Math.abs(value) < smallest) return 0;
  return clamp(value, -largest, largest);
}

export function niceStep(range: number, ticks = 4): number {
  if (range <= 0) return 1;
  const magnitude = 10 ** Math.floor(Math.log10(range / ticks));
  return magnitude * ([1, 2, 2.5, 5].find((factor) => factor >= range / ticks / magnitude) ?? 10);
}

export function axisRange(values: number[]): AxisRange {
  const low = values.reduce((least, value) => Math.min(least, value), 0);
  const most = values.reduce((greatest, value) => Math.max(greatest, value), 0);
  const high = most === low ? low + 1 : most;
  const step = niceStep(high - low);
  return { min: Math.floor(low / step) * step, max: Math.ceil(high / step) * step, step };
}

export function ticksOf({ min, max, step }: AxisRange): number[] {
  return Array.from({ length: Math.round((max - min) / step) + 1 }, (_, place) => min + place * step);
}

export function compactNumber(value: number): string {
  const size = Math.abs(value);
  const rounded = (number: number, decimals = 1) => Number(number.toFixed(decimals));
  if (size >= 1e9) return `${rounded(value / 1e9)}B`;
  if (size >= 1e6) return `${rounded(value / 1e6)}M`;
  return size >= 1e4 ? `${rounded(value / 1e3)}k` : String(rounded(value, size < 1 ? 2 : 1));
}

export function thinLabels<Label>(labels: Label[], max: number): Label[] {
  const every = Math.ceil(labels.length / max);
  return labels.filter((_, place) => place % every === 0);
}

export function seriesColour(series: number): string {
  return `var(--ot-c${(series % 6) + 1})`;
}
