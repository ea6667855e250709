import type { JsonObject } from '../../json.ts';
import type { BlockWarning } from '../block.ts';
import { unsafeKeys } from '../json/dialect.ts';
import { uiLimits } from '../limits.ts';
import { objectList, scalarTexts } from '../values/loose-values.ts';
import { type DecimalMark, decimalMark, readNumber } from '../values/numbers.ts';
import { type Draft, type Normalized, shownOf } from './normalizer.ts';

/** Every point gets a value for every series, so without a limit one fence could unfold into millions of them. */
const maxSeries = 50;

export function chart(block: Draft<'chart'>, source: JsonObject, warnings: BlockWarning[]): Normalized<'chart'> {
  const allPoints = objectList(block.data ?? source.points ?? source.series, 'label');
  const points = shownOf(allPoints, { max: uiLimits.chartPoints, what: 'points' }, warnings);

  const kind = block.kind ?? 'bar';
  const fields = Object.entries(points[0] ?? {});
  const x = block.x ?? (fields.find(([, value]) => typeof value === 'string') ?? fields[0])?.[0];
  const named = scalarTexts(block.y);
  const allSeries = named.length > 0 ? named : numericKeys(points).filter((key) => key !== x);
  const safe = allSeries.filter((key) => !unsafeKeys.has(key));
  const series = shownOf(safe, { max: maxSeries, what: 'series' }, warnings);
  if (series.length === 0) return '"y" missing';

  const numericX = kind === 'scatter' ? x : undefined;
  const decimal = decimalMark(points.flatMap((point) => [numericX ?? [], series].flat().map((key) => point[key])));
  const data = points.map((point) => withNumbers(point, series, numericX, decimal));
  return { ...block, kind, data, x, y: series.length === 1 ? series[0] : series };
}

/** The keys of the first point under which some point holds a number. */
function numericKeys(points: JsonObject[]): string[] {
  const numbers = points.flatMap(Object.entries).filter(([, value]) => readNumber(value) !== undefined);
  const numeric = new Set(numbers.map(([key]) => key));
  return Object.keys(points[0] ?? {}).filter((key) => numeric.has(key));
}

function withNumbers(point: JsonObject, series: string[], numericX?: string, decimal?: DecimalMark): JsonObject {
  const copy = { ...point };
  /** What may mean two numbers, or says one in other words, as "1200 EUR", stays as it was written. */
  const read = (key: string) => {
    const written = point[key];
    const number = readNumber(written, decimal);
    if (typeof number === 'number') return number;
    return typeof written === 'string' && /\p{Nd}/u.test(written) ? written : undefined;
  };
  for (const key of series) copy[key] = read(key) ?? null;
  const x = numericX && read(numericX);
  if (numericX && x !== undefined) copy[numericX] = x;
  return copy;
}
