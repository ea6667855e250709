import { useRef } from 'preact/hooks';
import type { BlockOf } from '../../../../../common/blocks/block.ts';
import { cutText } from '../../../../../common/text/cut-text.ts';
import { useWidth } from '../../../controls/hooks/use-width.ts';
import type { ChartData } from './chart-data.ts';
import type { AxisRange } from './chart-scale.ts';
import { axisRange, compactNumber, finiteOr0, seriesColour, thinLabels, ticksOf } from './chart-scale.ts';

const height = 220;
const plot = { left: 44, top: 10, bottom: 194 };
const usualWidth = 560;
/** The least for a name under the axis. */
const labelWidth = 76;
const charWidth = 6.5;
const maxRowsWithDots = 40;

interface SeriesProps {
  chart: ChartData;
  series: ChartData['series'][number];
  place: number;
  xOf(row: number): number;
  yOf(value: number): number;
}

/** It is drawn for the width that it has: scaled, its words would be too small to read beside an open pane. */
export function AxisChart({ label, block, chart }: { label: string; block: BlockOf<'chart'>; chart: ChartData }) {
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
  return series.points.map(({ value, from, to }, row) => (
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
  ));
}

function Curve({ filled, ...props }: SeriesProps & { filled: boolean }) {
  const { series, place, xOf, yOf } = props;
  const along = (edge: 'from' | 'to') =>
    series.points.map((point, row) => `${xOf(row).toFixed(1)} ${yOf(point[edge]).toFixed(1)}`);
  const line = `M${along('to').join('L')}`;
  return (
    <>
      {filled && <path d={`${line}L${along('from').reverse().join('L')}Z`} opacity={0.16} />}
      <path
        d={line}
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

function Dots({ chart, series, xOf, yOf, radius, joint }: SeriesProps & { radius: number; joint: string }) {
  return series.points.map(({ value, to }, row) => (
    <circle key={row} cx={xOf(row)} cy={yOf(to)} r={radius}>
      <title>{chart.categories[row] + joint + chart.numberText(value)}</title>
    </circle>
  ));
}
