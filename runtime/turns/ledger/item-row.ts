import { dropUndefined, numberOrUndefined, orNull, type Row, textOrUndefined } from '../../../common/columns.ts';
import type { ContextItem, ItemKind, ItemState } from './context-item.ts';

export function itemFromRow(row: Row): ContextItem {
  const engine = textOrUndefined(row.origin_engine);
  return dropUndefined({
    itemId: String(row.item_id),
    kind: row.kind as ItemKind,
    runId: textOrUndefined(row.run_id),
    order: Number(row.order),
    createdAt: Number(row.created_at),
    tokens: Number(row.tokens),
    title: String(row.title),
    state: row.state as ItemState,
    applied: row.applied as ItemState,
    condensed: textOrUndefined(row.condensed),
    pinnedUntil: numberOrUndefined(row.pinned_until),
    origin: engine ? { engine, model: textOrUndefined(row.origin_model) } : undefined,
    ref: textOrUndefined(row.ref),
    reason: textOrUndefined(row.mark_reason),
  });
}

/** The columns that change in an item's life. */
export const changingColumns = [
  'tokens',
  'bytes',
  'title',
  'state',
  'applied',
  'condensed',
  'pinned_until',
  'ref',
  'mark_reason',
];

export function changingValues({ tokens, title, state, applied, condensed, pinnedUntil, ref, reason }: ContextItem) {
  const optional = { condensed: orNull(condensed), pinned_until: orNull(pinnedUntil), mark_reason: orNull(reason) };
  return { tokens, bytes: tokens * 2, title, state, applied, ref: orNull(ref), ...optional };
}
