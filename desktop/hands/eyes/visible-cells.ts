import { type Accessibility, type Ref, toRef } from './accessibility.ts';
import { readPlace } from './read-element.ts';

const onScreen = 0;
const mostCells = 600;
const mostUnseen = { rows: 30, columns: 6 };

/** The cells of a table that are in sight. To ask for all could take for ever. */
export async function visibleCells(a11y: Accessibility, table: Ref): Promise<Ref[]> {
  const place = await readPlace(a11y, table);
  if (!place) return [];
  const [x, y, width, height] = place;
  const corners = [
    [x + 3, y + 3],
    [x + width - 4, y + height - 4],
  ] as const;
  const [first, last] = await Promise.all(corners.map(([left, top]) => cellAt(a11y, table, left, top)));
  if (!first) return [];
  const [rows, columns] = await Promise.all([tableSize(a11y, table, 'NRows'), tableSize(a11y, table, 'NColumns')]);
  const end = last ?? { row: rows - 1, column: columns - 1 };
  const wide = Math.min(end.column, columns - 1) - first.column + 1;
  const high = Math.min(Math.min(end.row, rows - 1) - first.row + 1, Math.floor(mostCells / Math.max(wide, 1)));
  return cellsFrom(a11y, table, { ...first, wide, high });
}

/** Of a table that is not in sight. */
export async function firstCells(a11y: Accessibility, table: Ref): Promise<Ref[]> {
  const [rows, columns] = await Promise.all([tableSize(a11y, table, 'NRows'), tableSize(a11y, table, 'NColumns')]);
  const wide = Math.min(columns, mostUnseen.columns);
  return cellsFrom(a11y, table, { row: 0, column: 0, wide, high: Math.min(rows, mostUnseen.rows) });
}

interface Part {
  row: number;
  column: number;
  wide: number;
  high: number;
}

async function cellsFrom(a11y: Accessibility, table: Ref, { row, column, wide, high }: Part): Promise<Ref[]> {
  const places = [...Array(Math.max(0, wide * high)).keys()];
  const cells = places.map(async (at) => {
    const place = [row + Math.floor(at / wide), column + (at % wide)];
    const [cell] = await a11y.ask(table, 'Table', 'GetAccessibleAt', 'ii', ...place);
    return toRef(cell);
  });
  return (await Promise.allSettled(cells)).flatMap((cell) => (cell.status === 'fulfilled' ? [cell.value] : []));
}

async function cellAt(a11y: Accessibility, table: Ref, x: number, y: number) {
  const [cell] = await a11y.ask(table, 'Component', 'GetAccessibleAtPoint', 'iiu', x, y, onScreen).catch(() => []);
  if (!cell || toRef(cell).path.endsWith('/null')) return undefined;
  const [index] = await a11y.ask(toRef(cell), 'Accessible', 'GetIndexInParent').catch(() => []);
  if (typeof index !== 'number' || index < 0) return undefined;
  const [[row], [column]] = (await Promise.all(
    ['GetRowAtIndex', 'GetColumnAtIndex'].map((member) => a11y.ask(table, 'Table', member, 'i', index).catch(() => [])),
  )) as [unknown[], unknown[]];
  return typeof row === 'number' && typeof column === 'number' && row >= 0 ? { row, column } : undefined;
}

async function tableSize(a11y: Accessibility, table: Ref, name: string): Promise<number> {
  return Number(await a11y.property(table, 'Table', name).catch(() => 0));
}
