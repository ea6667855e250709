import type { ChartData } from './chart-data.ts';
import { seriesColour } from './chart-scale.ts';

const [centre, outer, inner] = [110, 86, 54];

export function donutSlices({ categories, series, numberText }: ChartData) {
  const values = series[0]?.points.map(({ value }) => Math.max(0, value)) ?? [];
  const total = values.reduce((sum, value) => sum + value, 0) || 1;
  let angle = -Math.PI / 2;
  return values.flatMap((value, place) => {
    if (value === 0) return [];
    const start = angle;
    angle += (value / total) * 2 * Math.PI;
    const [category, percent] = [categories[place], Math.round((value / total) * 100)];
    const tip = `${category}: ${numberText(value)} (${percent} %)`;
    return { category, percent, tip, colour: seriesColour(place), path: ringSegment(start, angle) };
  });
}

export function DonutChart({ label, slices }: { label: string; slices: ReturnType<typeof donutSlices> }) {
  return (
    <svg viewBox="0 0 220 220" role="img" aria-label={label}>
      {slices.map(({ path, colour, tip }, place) => (
        <path key={place} d={path} fill={colour} stroke="var(--ot-bg)" stroke-width={1.5}>
          <title>{tip}</title>
        </path>
      ))}
    </svg>
  );
}

function ringSegment(start: number, fullEnd: number): string {
  // An arc that ends where it began is not drawn, and the rounded ends must still differ.
  const end = Math.min(fullEnd, start + 2 * Math.PI - 0.0001);
  const at = (radius: number, angle: number) =>
    [Math.cos(angle), Math.sin(angle)].map((part) => (centre + radius * part).toFixed(2)).join(' ');
  const large = Number(end - start > Math.PI);
  return `M${at(outer, start)}A${outer} ${outer} 0 ${large} 1 ${at(outer, end)}L${at(inner, end)}A${inner} ${inner} 0 ${large} 0 ${at(inner, start)}Z`;
}
