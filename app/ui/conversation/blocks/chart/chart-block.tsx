import { useRef } from 'preact/hooks';
import type { BlockOf } from '../../../../../common/blocks/block.ts';
import { chartTable } from '../../../../../common/blocks/message/block-words.ts';
import { cellText } from '../../../../../common/blocks/values/loose-values.ts';
import { cutText } from '../../../../../common/text/cut-text.ts';
import { classes } from '../../../controls/classes.ts';
import { useWidth } from '../../../controls/hooks/use-width.ts';
import { TableBlock } from '../display/table-block.tsx';
import {
  type AxisRange,
  axisRange,
  compactNumber,
  finiteOr0,
  seriesColour,
  thinLabels,
  ticksOf,
} from './chart-scale.ts';
import './chart-block.css';

/** Of a ring: its middle and its two edges. */
const [centre, outer, inner] = [110, 86, 54];
/** Of a chart with axes. */
const height = 220;
const plot = { left: 44, top: 10, bottom: 194 };
const usualWidth = 560;
/** The least for a name under the axis. */
const labelWidth = 76;
const charWidth = 6.5;
const maxRowsWithDots = 40;

/** A longer unit stands under the chart instead of behind every number. */
const maxUnitChars = 3;

export function ChartBlock(block: BlockOf<'chart'>) {
  const { title = 'Chart', unit = '', x } = block;
  const { names, rows, unclear } = chartTable(block);
  // Drawn, a number that may be another one would look certain.
  if (unclear.length > 0) {
    const columns = [x, ...names].map((name) => ({ key: name, label: name }));
    const cells = rows.map(({ label, values }) => [label, ...values]);
    return <TableBlock type="table" title={title} columns={columns} rows={cells} caption={unit} />;
  }
  const kind = drawnKind(block);
  const chart = chartData({ ...block, kind });
  const label = `${title} (${kind})`;
  const slices = kind === 'donut' ? donutSlices(chart) : undefined;
  const legend =
    slices?.map(({ category, percent, colour }) => ({ text: `${category} ${percent} %`, colour })) ??
    (chart.series.length > 1
      ? chart.series.map(({ name }, place) => ({ text: name, colour: seriesColour(place) }))
      : []);
  return (
    <figure class={classes('chart-block', slices && 'donut')}>
      {slices ? (
        <DonutChart label={label} slices={slices} />
      ) : (
        <AxisChart label={label} block={{ ...block, kind }} chart={chart} />
      )}
      <ChartTable {...block} />
      {legend.length > 0 && (
        <ul>
          {legend.map(({ text, colour }, place) => (
            <li key={place} class="marked">
              <span class="swatch" style={{ background: colour }} />
              {text}
            </li>
          ))}
        </ul>
      )}
      {unit.length > maxUnitChars && <figcaption>{unit}</figcaption>}
    </figure>
  );
}

/** No slice of a ring is less than nothing, and without it the others would show wrong shares. */
function drawnKind({ kind, data, y }: BlockOf<'chart'>): BlockOf<'chart'>['kind'] {
  const [first = ''] = [y].flat();
  return kind === 'donut' && data.some((row) => finiteOr0(row[first]) < 0) ? 'bar' : kind;
}

/** The exact values, for a screen reader. */
function ChartTable({ unit, ...block }: BlockOf<'chart'>) {
  const { names, rows } = chartTable(block);
  return (
    <div class="spoken">
      <table aria-label="Values">
        <thead>
          <tr>
            {[block.x, ...names.map((name) => (unit ? `${name} (${unit})` : name))].map((name, place) => (
              <th key={place} scope="col">
                {name}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map(({ label, values }, row) => (
            <tr key={row}>
              <th scope="row">{label}</th>
              {values.map((value, place) => (
                <td key={place}>{value}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

function donutSlices({ categories, series, numberText }: ChartData) {
  const values = series[0]?.points.map(({ value = 0 }) => value) ?? [];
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

function DonutChart({ label, slices }: { label: string; slices: ReturnType<typeof donutSlices> }) {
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

interface SeriesProps {
  chart: ChartData;
  series: ChartData['series'][number];
  place: number;
  xOf(row: number): number;
  yOf(value: number): number;
}

/** It is drawn for the width that it has: scaled, its words would be too small to read beside an open pane. */
function AxisChart({ label, block, chart }: { label: string; block: BlockOf<'chart'>; chart: ChartData }) {
  const { kind, stacked = false } = block;
  const drawing = useRef<SVGSVGElement>(null);
  const width = useWidth(drawing) ?? usualWidth;
  const right = width - 12;
  const range = axisRange(chart.series.flatMap(({ points }) => points.map(({ to }) => to)));
  const yOf = scaleOf(range, plot.bottom, plot.top);
  const band = (right - plot.left) / Math.max(1, chart.categories.length);
  const { xOf, labels } = kind === 'scatter' ? numberAxis(block, right) : categoryAxis(chart, band);
  return (
    <svg ref={drawing} viewBox={`0 0 ${width} ${height}`} height={height} role="img" aria-label={label}>
      {ticksOf(range).map((tick) => (
        <g key={tick}>
          <line x1={plot.left} x2={right} y1={yOf(tick)} y2={yOf(tick)} />
          <text x={plot.left - 6} y={yOf(tick) + 3.5} text-anchor="end">
            {chart.numberText(tick)}
          </text>
        </g>
      ))}
      {labels.map(({ x, text }) => (
        <text key={x} x={x} y={212} text-anchor="middle">
          {text}
        </text>
      ))}
      {chart.series.map((series, place) => {
        const props = { chart, series, place, xOf, yOf };
        return (
          <g key={place} fill={seriesColour(place)}>
            {kind === 'bar' && <Bars {...props} width={Math.min(band * 0.72, 64)} stacked={stacked} />}
            {(kind === 'line' || kind === 'area') && <Curve {...props} filled={kind === 'area'} />}
            {kind === 'scatter' && <Dots {...props} radius={3.5} joint=", " />}
          </g>
        );
      })}
    </svg>
  );
}

function scaleOf({ min, max }: AxisRange, start: number, end: number) {
  return (value: number) => start + ((value - min) / (max - min)) * (end - start);
}

function numberAxis({ data, x }: BlockOf<'chart'>, right: number) {
  const values = data.map((row) => finiteOr0(row[x]));
  const range = axisRange(values);
  const scale = scaleOf(range, plot.left, right);
  const labels = ticksOf(range).map((tick) => ({ x: scale(tick), text: compactNumber(tick) }));
  return { xOf: (row: number) => scale(values[row] ?? 0), labels };
}

function categoryAxis({ categories }: ChartData, band: number) {
  const xOf = (row: number) => plot.left + band * (row + 0.5);
  const mostLabels = Math.max(1, Math.floor((band * categories.length) / labelWidth));
  const chars = Math.floor((band * Math.ceil(categories.length / mostLabels)) / charWidth);
  const labels = categories.map((text, row) => ({ x: xOf(row), text: cutText(text, chars) }));
  return { xOf, labels: thinLabels(labels, mostLabels) };
}

function Bars({ chart, series, place, xOf, yOf, width, stacked }: SeriesProps & { width: number; stacked: boolean }) {
  const slice = width / chart.series.length;
  const named = chart.series.length > 1 ? ` · ${series.name}` : '';
  return series.points.map(
    ({ value, from, to }, row) =>
      value !== undefined && (
        <rect
          key={row}
          x={xOf(row) - width / 2 + (stacked ? 0 : place * slice + 1)}
          y={yOf(Math.max(from, to))}
          width={stacked ? width : Math.max(1, slice - 2)}
          height={Math.abs(yOf(from) - yOf(to))}
          rx={2}
        >
          <title>{`${chart.categories[row]}${named}: ${chart.numberText(value)}`}</title>
        </rect>
      ),
  );
}

function Curve({ filled, ...props }: SeriesProps & { filled: boolean }) {
  const { series, place, xOf, yOf } = props;
  const stretches = stretchesOf(series.points).map((rows) => {
    const along = (edge: 'from' | 'to') =>
      rows.map((row) => `${xOf(row).toFixed(1)} ${yOf(series.points[row]?.[edge] ?? 0).toFixed(1)}`);
    const line = `M${along('to').join('L')}`;
    return { line, area: `${line}L${along('from').reverse().join('L')}Z` };
  });
  return (
    <>
      {filled && <path d={stretches.map(({ area }) => area).join('')} opacity={0.16} />}
      <path
        // A stretch of one row is a dot.
        d={stretches.map(({ line }) => `${line}h0`).join('')}
        fill="none"
        stroke={seriesColour(place)}
        stroke-width={2}
        stroke-linejoin="round"
        stroke-linecap="round"
      >
        <title>{series.name}</title>
      </path>
      {series.points.length <= maxRowsWithDots && <Dots {...props} radius={2.5} joint=": " />}
    </>
  );
}

/** The rows that a line joins: it ends where a value is missing, and begins anew behind it. */
function stretchesOf(points: readonly ChartPoint[]): number[][] {
  const stretches: number[][] = [];
  points.forEach(({ value }, row) => {
    if (value === undefined) return;
    if (points[row - 1]?.value === undefined) stretches.push([]);
    stretches.at(-1)?.push(row);
  });
  return stretches;
}

function Dots({ chart, series, xOf, yOf, radius, joint }: SeriesProps & { radius: number; joint: string }) {
  return series.points.map(
    ({ value, to }, row) =>
      value !== undefined && (
        <circle key={row} cx={xOf(row)} cy={yOf(to)} r={radius}>
          <title>{chart.categories[row] + joint + chart.numberText(value)}</title>
        </circle>
      ),
  );
}

interface ChartPoint {
  /** Nothing where none is known: drawn as 0, it would look like one. */
  value?: number;
  /** Where it begins and ends on the axis. */
  from: number;
  to: number;
}

interface ChartData {
  categories: string[];
  series: { name: string; points: ChartPoint[] }[];
  numberText(value: number): string;
}

function chartData({ kind, data, x, y, stacked, unit = '' }: BlockOf<'chart'>): ChartData {
  const stacks = stacked && (kind === 'bar' || kind === 'area');
  const sums = data.map(() => 0);
  const series = [y].flat().map((name) => ({
    name,
    points: data.map((row, place) => {
      const isKnown = typeof row[name] === 'number' && (kind !== 'scatter' || typeof row[x] === 'number');
      const value = isKnown ? finiteOr0(row[name]) : undefined;
      const from = stacks ? (sums[place] ?? 0) : 0;
      const to = from + (value ?? 0);
      sums[place] = to;
      return { value, from, to };
    }),
  }));
  const suffix = unit.length <= maxUnitChars ? unit : '';
  return {
    categories: data.map((row) => cellText(row[x])),
    series,
    numberText: (value) => compactNumber(value) + suffix,
  };
}
