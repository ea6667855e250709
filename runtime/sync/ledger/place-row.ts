import type { Services } from '../../services.ts';
import type { SqlValue } from '../../storage/database.ts';
import { ThreadStore } from '../../turns/ledger/thread-store.ts';
import { type RecordRow, rowColumns } from './record-row.ts';

type Needs = Pick<Services, 'db' | 'kv' | 'clock'>;

const inRow = 'agent_id = :agent_id AND conversation_id = :conversation_id AND item_id = :item_id';
const changing = rowColumns.slice(rowColumns.indexOf('kind')).filter((name) => name !== 'order');

/**
 * Stores a row of an agent's record that came from another PC. A row keeps the place in its thread that it has here: PCs
 * that made room for each other's rows would answer each other for ever.
 */
export function placeRow(services: Needs, row: RecordRow, from: string): void {
  const { db } = services;
  const store = new ThreadStore(services, row.agent_id, row.conversation_id);
  const key = { agent_id: row.agent_id, conversation_id: row.conversation_id, item_id: row.item_id };
  const here = db.get(`SELECT kind, created_at, run_id, pc FROM context_items WHERE ${inRow}`, key);
  if (here && (['kind', 'created_at', 'run_id'] as const).every((name) => here[name] === row[name])) {
    const sets = changing.map((name) => `${name} = :${name}`);
    db.run(`UPDATE context_items SET ${sets} WHERE ${inRow}`, without(row, 'order'));
  } else {
    // Both PCs ran the agent while they could not see each other. The PC that made the other row moves it.
    if (here && here.pc === null) store.moveToEnd(row.item_id);
    else if (here) db.run(`DELETE FROM context_items WHERE ${inRow}`, key);
    const order = store.isFree(row.order) ? row.order : store.nextPlace();
    const names = [...rowColumns.map((name) => `"${name}"`), 'pc'];
    const values = rowColumns.map((name) => `:${name}`);
    db.run(`INSERT INTO context_items (${names}) VALUES (${values}, :pc)`, { ...row, order, pc: from });
  }
  store.arrived(row.item_id);
}

function without(row: RecordRow, name: string): Record<string, SqlValue> {
  const { [name]: _, ...others } = row;
  return others;
}
