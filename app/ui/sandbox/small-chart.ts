import type { JsonObject } from '../../../common/json.ts';
import { asObject } from '../../../common/json.ts';

const colour = (place: number) => `var(--ot-c${(place % 6) + 1}, currentColor)`;

/** The drawing behind `ot.chart`. */
export function drawSmallChart({ kind, data, x, y }: JsonObject): SVGElement {
  const rows = Array.isArray(data) ? data.map((row) => asObject(row)) : [];
  const series = [y].flat().map((field) => rows.map((row) => Number(row[String(field)]) || 0));
  const svg = shape('svg', { viewBox: '0 0 320 160', width: '100%', role: 'img' });
  if (kind === 'donut') {
    svg.append(...arcs(series[0] ?? []));
    return svg;
  }
  const top = Math.max(1, ...series.flat());
  // Below zero only where the data is.
  const bottom = Math.min(0, ...series.flat());
  const slot = 272 / Math.max(1, rows.length);
  const middle = (row: number) => 24 + slot * (row + 0.5);
  const level = (value: number) => 136 - ((value - bottom) / (top - bottom)) * 112;
  const ground = level(0);
  const width = Math.max(1, slot / series.length - 4);
  for (const [place, values] of series.entries()) {
    const fill = colour(place);
    const points = values.map((value, row) => `${middle(row)},${level(value)}`).join(' ');
    const bar = (value: number, row: number) =>
      shape('rect', {
        x: 24 + row * slot + place * (width + 2),
        y: Math.min(ground, level(value)),
        width,
        height: Math.abs(ground - level(value)),
        rx: 2,
        fill,
      });
    if (kind === 'area')
      svg.append(
        shape('polygon', {
          points: `${middle(0)},${ground} ${points} ${middle(rows.length - 1)},${ground}`,
          fill,
          opacity: 0.2,
        }),
      );
    if (kind === 'bar') svg.append(...values.map(bar));
    else svg.append(shape('polyline', { points, fill: 'none', stroke: fill, 'stroke-width': 2 }));
  }
  for (const [place, row] of rows.entries()) {
    const label = shape('text', {
      x: middle(place),
      y: 154,
      'text-anchor': 'middle',
      'font-size': 10,
      fill: 'var(--ot-muted, currentColor)',
    });
    label.textContent = String(row[String(x)] ?? '');
    svg.append(label);
  }
  return svg;
}

function arcs(values: number[]): SVGElement[] {
  const total = values.reduce((sum, value) => sum + value, 0) || 1;
  const at = (angle: number) => `${160 + 60 * Math.cos(angle)} ${80 + 60 * Math.sin(angle)}`;
  let angle = -Math.PI / 2;
  return values.map((value, place) => {
    const turn = Math.min((value / total) * 2 * Math.PI, 2 * Math.PI - 0.0001);
    const d = `M${at(angle)}A60 60 0 ${Number(turn > Math.PI)} 1 ${at(angle + turn)}`;
    angle += turn;
    return shape('path', { d, fill: 'none', stroke: colour(place), 'stroke-width': 18 });
  });
}

function shape(name: string, attributes: Record<string, string | number>): SVGElement {
  const element = document.createElementNS('http://www.w3.org/2000/svg', name);
  for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, String(value));
  return element;
}
