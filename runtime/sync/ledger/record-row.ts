import type { JsonObject } from '../../../common/json.ts';
import type { SqlValue } from '../../storage/database.ts';
import { type ContextColumn, contextColumns, type ItemKind, sentBy } from '../../turns/ledger/context-item.ts';
import { ThreadStore } from '../../turns/ledger/thread-store.ts';

/** The columns of a context row that travel. */
export const rowColumns = Object.entries<ContextColumn>(contextColumns).flatMap(([name, { sent }]) =>
  sent ? { name, isFit: sent } : [],
);

/** What each app that sends rows says of one. */
interface RecordRow extends Record<string, SqlValue> {
  agent_id: string;
  conversation_id: string;
  item_id: string;
  kind: ItemKind;
  run_id: string | null;
  order: number;
  created_at: number;
}

/** Which row a key names: the agent's id, the thread and the item's id, with a slash between them. */
export function rowAt(key: string): { agentId: string; thread: string; itemId: string } | undefined {
  const [, agentId, thread, itemId] = /^([^/]+)\/(.+)\/([^/]+)$/s.exec(key) ?? [];
  return agentId && thread && itemId ? { agentId, thread, itemId } : undefined;
}

export function keyOfRow({ agent_id, conversation_id, item_id }: RecordRow): string {
  return `${agent_id}/${conversation_id}/${item_id}`;
}

const always = ['agent_id', 'conversation_id', 'item_id', 'kind', 'run_id', 'order', 'created_at'];

/** The row as another PC sent it; nothing for what is none. Columns that an older app does not know are missing. */
export function readRow(value: JsonObject): RecordRow | undefined {
  const cells = rowColumns.filter(({ name }) => value[name] !== undefined || always.includes(name));
  const isRow = cells.every(({ name, isFit }) => isFit(value[name] ?? null));
  return isRow ? (Object.fromEntries(cells.map(({ name }) => [name, value[name] ?? null])) as RecordRow) : undefined;
}

const inRow = 'agent_id = :agent_id AND conversation_id = :conversation_id AND item_id = :item_id';

/**
 * Stores a row of an agent's record that came from another PC. A row keeps the place in its thread that it has here: PCs
 * that made room for each other's rows would answer each other for ever.
 */
export function placeRow(services: ThreadStore['services'], row: RecordRow, from: string): void {
  const { db } = services;
  const store = new ThreadStore(services, row.agent_id, row.conversation_id);
  const { agent_id, conversation_id, item_id, order, ...cells } = row;
  const key = { agent_id, conversation_id, item_id };
  const here = db.get(`SELECT kind, created_at, run_id, ${sentBy} AS sender FROM context_items WHERE ${inRow}`, key);
  if (here && (['kind', 'created_at', 'run_id'] as const).every((name) => here[name] === row[name])) {
    const sets = Object.keys(cells).map((name) => `${name} = :${name}`);
    db.run(`UPDATE context_items SET ${sets} WHERE ${inRow}`, { ...key, ...cells });
  } else {
    // Both PCs ran the agent while they could not see each other. The PC that made the other row moves it.
    if (here && here.sender === null) store.moveToEnd(item_id);
    else if (here) db.run(`DELETE FROM context_items WHERE ${inRow}`, key);
    const placed = { ...row, order: store.isFree(order) ? order : store.nextPlace(), [sentBy]: from };
    const names = Object.keys(placed);
    const sql = `INSERT INTO context_items (${names.map((name) => `"${name}"`)}) VALUES (${names.map((name) => `:${name}`)})`;
    db.run(sql, placed);
  }
  store.arrived(item_id);
}
