import { eachField } from '../../columns.ts';
import { isPlainObject, type JsonObject } from '../../json.ts';
import type { BlockWarning, TableColumn } from '../block.ts';
import { uiLimits } from '../limits.ts';
import { cellText, firstText, scalarText } from '../values/loose-values.ts';
import { type Draft, type Normalized, shownOf } from './normalizer.ts';

/** Every row is filled up to the columns, so without a limit one fence could unfold into millions of cells. */
const maxColumns = 100;

export function table(block: Draft<'table'>, source: JsonObject, warnings: BlockWarning[]): Normalized<'table'> {
  const allRows = [...firstList(block.rows, source.data), ...sumRows(source.total ?? source.totals)];
  const allColumns = columnsOf(firstList(block.columns, source.headers), allRows);
  const columns = shownOf(allColumns, { max: maxColumns, what: 'columns' }, warnings);
  const rowsShown = { max: uiLimits.tableRows, what: 'rows', others: 'a file holds them all' };
  const rows = shownOf(allRows, rowsShown, warnings).map((row) => cellsOf(row, columns));
  if (columns.length === 0 && rows.some((cells) => cells.length > 0)) columns.push({ key: 'c0', label: '' });
  return { ...block, columns, rows, truncated: allRows.length > rows.length ? allRows.length : undefined };
}

/** One row or several, as agents write them apart from the others. */
function sumRows(sums: unknown): unknown[] {
  if (Array.isArray(sums)) return sums.some((cell) => typeof cell === 'object' && cell) ? sums : [sums];
  return isPlainObject(sums) ? [sums] : [];
}

function firstList(...values: unknown[]): unknown[] {
  return values.find(Array.isArray) ?? [];
}

function columnsOf(written: unknown[], rows: unknown[]): TableColumn[] {
  if (written.length > 0) return written.map(readColumn);
  return Object.keys(rows.find(isPlainObject) ?? {}).map((key) => ({ key, label: key }));
}

function readColumn(written: unknown, place: number): TableColumn {
  const column = isPlainObject(written) ? written : { label: written };
  return eachField({
    key: firstText(column, ['key', 'label']) ?? `c${place}`,
    label: firstText(column, ['label', 'key']) ?? '',
    align: scalarText(column.align),
  });
}

function cellsOf(row: unknown, columns: TableColumn[]): string[] {
  if (Array.isArray(row)) return columns.map((_, place) => cellText(row[place]));
  if (!isPlainObject(row)) return [cellText(row)];
  const keys = Object.keys(row);
  const named = columns.map(({ key, label }) => [key, label].find((name) => Object.hasOwn(row, name)));
  return named.map((name, place) => {
    // A row that leaves a cell out must not show its neighbour's value there.
    const key = name ?? (named.includes(keys[place]) ? undefined : keys[place]);
    return key === undefined ? '' : cellText(row[key]);
  });
}
