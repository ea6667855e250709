import { orNull, type Row, textOrUndefined } from '../../../common/columns.ts';
import { type Cell, maybeNumber, maybeText, number, text, word } from '../../../common/records/cells.ts';
import { type RecordOf, RowForm } from '../../../common/records/record-of.ts';
import { tokensForChars } from '../../engines/shared/tokens-for-chars.ts';

export const kindLetters = {
  message: 'm',
  tool: 't',
  skill: 's',
  reasoning: 'r',
  assistant: 'a',
  file: 'f',
  checkpoint: 'c',
} as const;

export type ItemKind = keyof typeof kindLetters;
export type ItemState = 'keep' | 'condensed' | 'hidden';

const itemIdForm = new RegExp(`^[${Object.values(kindLetters).join('')}][1-9]\\d{0,11}$`);

/** Whether another PC may say that of a row. */
type IsFit = (value: unknown) => boolean;

export interface ContextColumn {
  /** What an item has of it, under the column's name in the code's spelling. */
  kept?: Cell<unknown>;
  /** What the person's other PCs may say there. `false`: each PC has its own. */
  sent: IsFit | false;
  /** It is written with each change of the item, and not once for all. */
  changes: boolean;
}

const isText: IsFit = (value) => typeof value === 'string';
const isId: IsFit = (value) => typeof value === 'string' && value.length <= 200;
const isCount: IsFit = (value) => Number.isSafeInteger(value) && Number(value) >= 0;
const isState: IsFit = (value) => value === 'keep' || value === 'condensed' || value === 'hidden';
const orNone =
  (isFit: IsFit): IsFit =>
  (value) =>
    value === null || isFit(value);

/** Every column of `context_items`. What reads, writes and sends its rows is made from this. */
export const contextColumns = {
  agent_id: { sent: isId, changes: false },
  /** The thread. */
  conversation_id: { sent: isId, changes: false },
  /** A kind letter and a number, such as "t17". */
  item_id: { kept: text, sent: (value) => itemIdForm.test(String(value)), changes: false },
  kind: { kept: word<ItemKind>(), sent: (value) => Object.hasOwn(kindLetters, String(value)), changes: false },
  run_id: { kept: maybeText, sent: orNone(isId), changes: false },
  /** The place in the thread, which each PC gives by itself where that of another PC is taken. */
  order: { kept: number, sent: (value) => isCount(value) && value !== 0, changes: false },
  created_at: { kept: number, sent: isCount, changes: false },
  /** An estimate of its size in full. */
  tokens: { kept: number, sent: isCount, changes: true },
  title: { kept: text, sent: isText, changes: true },
  state: { kept: word<ItemState>(), sent: isState, changes: true },
  condensed: { kept: maybeText, sent: orNone(isText), changes: true },
  /** The last turn of its thread in which the window may not take it. */
  pinned_until: { kept: maybeNumber, sent: orNone(isCount), changes: true },
  origin_engine: { sent: orNone(isId), changes: false },
  origin_model: { sent: orNone(isId), changes: false },
  /** "msg:<id>" for a chat line, "item:<id>" for a run item. */
  ref: { kept: maybeText, sent: orNone(isId), changes: true },
  /** The state that the engine's context has; it follows `state` at the next turn. */
  applied: { kept: word<ItemState>(), sent: isState, changes: true },
  marked_by: { sent: orNone(isId), changes: true },
  mark_reason: { kept: maybeText, sent: orNone(isText), changes: true },
  marked_at: { sent: orNone(isCount), changes: true },
  bytes: { sent: isCount, changes: true },
  pruned_at: { sent: orNone(isCount), changes: true },
  pc: { sent: false, changes: false },
  /** Counted by a trigger. */
  changed: { sent: false, changes: false },
} as const satisfies Readonly<Record<string, ContextColumn>>;

/**
 * The PC that sent the row here; null where it was made. Of a row that went on from PC to PC this is the last one, so it does
 * not tell where the agent worked.
 */
export const sentBy = 'pc' satisfies keyof typeof contextColumns;

/** One piece of what an agent has read, said or done in a thread. */
export interface ContextItem extends RecordOf<typeof contextColumns> {
  origin?: { engine: string; model?: string };
}

const form = new RowForm(contextColumns);

export function itemFromRow(row: Row): ContextItem {
  const engine = textOrUndefined(row.origin_engine);
  return form.read(row, { origin: engine ? { engine, model: textOrUndefined(row.origin_model) } : undefined });
}

/** What is stored of an item, by column. */
export function rowOfItem(item: ContextItem) {
  const { tokens, origin } = item;
  const rest = { bytes: tokens * 2, origin_engine: orNull(origin?.engine), origin_model: orNull(origin?.model) };
  return { ...form.store(item), ...rest };
}

export const forGood = Number.MAX_SAFE_INTEGER;

/** The changing part of a prompt. It is kept only so that the next request repeats it, and is no item to the agent. */
export const liveRef = 'live';

export function isLive({ ref }: ContextItem): boolean {
  return ref === liveRef;
}

export function refTarget({ ref }: Pick<ContextItem, 'ref'>, kind: 'msg' | 'item'): string | undefined {
  return ref?.startsWith(`${kind}:`) ? ref.slice(kind.length + 1) : undefined;
}

/** The id that an agent means; "#12" is "m12". */
export function normalizeItemRef(text: string): string | undefined {
  const id = text.trim().toLowerCase().replace(/^#/, 'm');
  return itemIdForm.test(id) ? id : undefined;
}

/** The tokens that an item takes in its present state. */
export function currentCost({ state, condensed = '', tokens }: ContextItem): number {
  if (state === 'hidden') return 0;
  return state === 'condensed' ? tokensForChars(condensed.length) : tokens;
}

export function totalCost(items: readonly ContextItem[]): number {
  return items.reduce((sum, item) => sum + currentCost(item), 0);
}

/** It was marked, and the engine's context does not show that yet. */
export function isPending({ state, applied }: ContextItem): boolean {
  return state !== applied;
}

/** The agent said or did it; the others it was given to read. */
export function isOwnWork({ kind }: ContextItem): boolean {
  return kind !== 'message' && kind !== 'file';
}

/** The thread last went on elsewhere, so a session of this engine lacks its end. */
export function hasMissedTurns(items: readonly ContextItem[], engine: string): boolean {
  const latest = items.findLast((item) => isOwnWork(item) && item.origin);
  return (latest?.origin?.engine ?? engine) !== engine;
}
