import { showsOwnPage } from '../../../common/desktop/own-page.ts';
import { Refusal } from '../refusal.ts';
import { type Accessibility, type Ref, toRef } from './accessibility.ts';
import { type Basics, type Element, isEmptyCell, readBasics, readElement, readPlace } from './read-element.ts';
import { role, roleName, state } from './roles.ts';

/** Of more brothers than this, only the first are looked at. */
const [mostBrothers, fromCrowd] = [1000, 200];

/** While they are closed, nothing is written in them. */
const openedAtTimes = new Set(['menu', 'menubar', 'menuitem', 'scrollbar', 'separator', 'tooltip', 'window']);

const onScreen = 0;
const mostCells = 600;
const mostUnseen = { rows: 30, columns: 6 };

interface Found {
  ref: Ref;
  parent?: Branch;
  /** Of a table that has more than anybody could read. */
  isCell?: boolean;
}

interface Branch {
  element: Element;
  parent?: Branch;
  children: Branch[];
}

export interface TreeLimits {
  depth: number;
  maxNodes: number;
  emptyCells?: boolean;
  /** Enters what is not in sight, but for menus. */
  unseen?: boolean;
}

export interface Tree {
  elements: Element[];
  truncated: boolean;
}

/** Level by level, so that what is cut off lies deepest. Each level is asked for at once. */
export async function readTree(
  a11y: Accessibility,
  roots: Ref[],
  { depth, maxNodes, emptyCells, unseen }: TreeLimits,
): Promise<Tree> {
  let truncated = false;
  const onSilence = () => void (truncated = true);
  let count = 0;
  const top: Branch[] = [];
  let level: Found[] = roots.map((ref) => ({ ref }));
  const known = new Set(roots.map(idOf));
  for (let at = 0; level.length > 0 && at <= depth; at++) {
    const seen = await settled(level, async (one) => ({ ...one, basics: await readBasics(a11y, one.ref) }), onSilence);
    const isRead = ({ role, has }: Basics) => has(state.showing) || (unseen && !openedAtTimes.has(roleName(role)));
    const shown = seen.filter(({ basics, parent }) => !parent || isRead(basics));
    const left = maxNodes - count;
    // Most cells are empty.
    const isTelling = async (one: (typeof shown)[number]) =>
      one.isCell && !emptyCells && (await isEmptyCell(a11y, one.basics)) ? [] : [one];
    const due = await settled(shown, isTelling, onSilence);
    const telling = due.flat();
    truncated ||= telling.length > left;
    const grow = async ({ basics, parent }: (typeof telling)[number]): Promise<Branch> => {
      const element = await readElement(a11y, basics);
      // Some say that they show while what they stand in does not.
      if (parent?.element.node.offscreen) element.node.offscreen = true;
      return { element, parent, children: [] };
    };
    const read = await settled(telling.slice(0, left), grow, onSilence);
    count += read.length;
    for (const branch of read) (branch.parent?.children ?? top).push(branch);
    const lookBelow = async (parent: Branch): Promise<Found[]> => {
      const { refs, cut, areCells } = await childrenOf(a11y, parent.element);
      truncated ||= cut ?? false;
      return refs.map((ref) => ({ ref, parent, isCell: areCells }));
    };
    const below = await settled(read, lookBelow, onSilence);
    // The menu of a drop-down stands in its window, and beside it once it is open.
    level = below.flat().filter(({ ref }) => !known.has(idOf(ref)));
    for (const { ref } of level) known.add(idOf(ref));
    if (count >= maxNodes && level.length > 0) truncated = true;
    if (count >= maxNodes) break;
  }
  return { elements: inOrder(top), truncated };
}

function idOf({ name, path }: Ref): string {
  return name + path;
}

async function childrenOf(
  a11y: Accessibility,
  element: Element,
): Promise<{ refs: Ref[]; cut?: boolean; areCells?: boolean }> {
  const { ref, childCount, has } = element;
  if (element.role === role.passwordText) return { refs: [] };
  // An office program tells of its menu twice: of the one in sight, and of one that it draws nowhere.
  if (element.role === role.menuBar && !element.node.rect) return { refs: [] };
  // A sheet has billions of cells.
  if (has(state.managesDescendants)) {
    const refs = await (has(state.showing) ? visibleCells : firstCells)(a11y, ref);
    return { refs, areCells: true };
  }
  if (childCount === 0) return { refs: [] };
  if (childCount <= mostBrothers) return { refs: await a11y.children(ref) };
  const places = [...Array(fromCrowd).keys()];
  const refs = await settled(places, async (at) => {
    const [child] = await a11y.ask(ref, 'Accessible', 'GetChildAtIndex', 'i', at);
    const [name, path] = Array.isArray(child) ? child : [];
    return { name: String(name), path: String(path) };
  });
  return { refs, cut: true };
}

function inOrder(top: Branch[]): Element[] {
  const elements: Element[] = [];
  const add = ({ element, children }: Branch, d: number, p: number, isInOurs: boolean) => {
    const at = elements.length;
    const isOurs = isInOurs || showsOwnPage(element.node.name ?? '');
    elements.push({ ...element, node: { ...element.node, d, p, ...(isOurs && { ours: true }) } });
    for (const child of children) add(child, d + 1, at, isOurs);
  };
  for (const branch of top) add(branch, 0, -1, false);
  return elements;
}

/** What could be read: an element may have gone meanwhile. */
export async function settled<Item, Result>(
  items: Item[],
  read: (item: Item) => Promise<Result>,
  /** Its program did not answer. */
  onSilence?: () => void,
): Promise<Result[]> {
  const results = await Promise.allSettled(items.map(read));
  if (results.some((result) => result.status === 'rejected' && result.reason instanceof Refusal)) onSilence?.();
  return results.flatMap((result) => (result.status === 'fulfilled' ? [result.value] : []));
}

/** The cells of a table that are in sight. To ask for all could take for ever. */
async function visibleCells(a11y: Accessibility, table: Ref): Promise<Ref[]> {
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
async function firstCells(a11y: Accessibility, table: Ref): Promise<Ref[]> {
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
