import { toJson } from '../../../common/columns.ts';
import type { JsonObject } from '../../../common/json.ts';
import { type RunItem, runItemFromRow } from '../../../common/records/run.ts';
import type { Database } from '../database.ts';
import { forColleagues, RunItemStore } from './run-item-store.ts';

export const deletedText = '(deleted)';

const runsAtOnce = 500;
/** A run may hold megabytes. */
const runsReadAtOnce = 10;
/** They say how a step went, and for whom. */
const facts = ['callId', 'category', 'deviceId', 'shows', 'visibility', 'stays', 'people', 'line'];
const inChat = `(r.conversation_id = :chatId OR r.split_id IN (
  SELECT s.id FROM splits s JOIN split_groups g ON g.id = s.group_id WHERE g.conversation_id = :chatId))`;

/** Takes the words of what was deleted out of the journal. That a turn was, when, what it cost and for whom, stays. */
export class JournalWords {
  readonly #items: RunItemStore;

  constructor(private readonly db: Database) {
    this.#items = new RunItemStore(db);
  }

  /** The runs that went on after a time, or still do, in pieces that are soon read. */
  *runsSince(time: number): Generator<string[]> {
    const last = Number(this.db.get('SELECT max(rowid) AS last FROM runs')?.last ?? 0);
    const sql = `SELECT id FROM runs WHERE rowid > :after AND rowid <= :after + ${runsAtOnce}
      AND coalesce(ended_at, :time) >= :time`;
    for (let after = 0; after < last; after += runsAtOnce) {
      const ids = this.db.all<{ id: string }>(sql, { after, time }).map(({ id }) => id);
      for (let at = 0; at < ids.length; at += runsReadAtOnce) yield ids.slice(at, at + runsReadAtOnce);
    }
  }

  /** Of these runs, those about the chat: the runs of split parts among them. */
  among(runIds: readonly string[], chatId: string): string[] {
    const sql = `SELECT r.id FROM runs r WHERE r.id IN (SELECT value FROM json_each(:runIds)) AND ${inChat}`;
    return this.db.all<{ id: string }>(sql, { runIds: toJson(runIds), chatId }).map(({ id }) => id);
  }

  isAtWork(chatId: string): boolean {
    const sql = `SELECT 1 FROM runs r WHERE r.status IN ('queued', 'running') AND ${inChat}`;
    return this.db.get(sql, { chatId }) !== undefined;
  }

  /** The items of these runs that hold the text as it is stored. */
  holding(runIds: readonly string[], text: string): RunItem[] {
    const sql = 'SELECT * FROM run_items WHERE run_id IN (SELECT value FROM json_each(?)) AND instr(data, ?)';
    return this.db.all(sql, [toJson(runIds), text]).map(runItemFromRow);
  }

  /** All that was said, read and thought in the runs. */
  itemsOf(runIds: readonly string[]): RunItem[] {
    const sql = 'SELECT * FROM run_items WHERE run_id IN (SELECT value FROM json_each(?)) AND name IS NOT ?';
    return this.db.all(sql, [toJson(runIds), forColleagues]).map(runItemFromRow);
  }

  /** A step with the call that it answers. */
  step(itemId: string): RunItem[] {
    const item = this.#items.get(itemId);
    const call = item?.kind === 'tool_result' && this.#items.byKey(`${item.runId}:${item.data.callId}`);
    return item ? [item, ...(call ? [call] : [])] : [];
  }

  clearSummaries(runIds: readonly string[]): void {
    this.db.run('UPDATE runs SET summary = NULL WHERE id IN (SELECT value FROM json_each(?))', [toJson(runIds)]);
  }

  /** The items stay with their keys, or a call that is repeated would be made twice. */
  clear(items: readonly RunItem[]): void {
    for (const item of items) this.#items.update({ ...item, data: withoutWords(item) });
  }

  /** What the parts of split work about the chat were to do. Their branches may still hold work. */
  clearParts(chatId: string): void {
    const groups = 'SELECT id FROM split_groups WHERE conversation_id = ?';
    const sql = `UPDATE splits SET title = 'Part ' || idx, brief = '', returns = NULL WHERE group_id IN (${groups})`;
    this.db.run(sql, [chatId]);
    this.db.run("UPDATE split_groups SET goal = '' WHERE conversation_id = ?", [chatId]);
  }
}

function withoutWords({ kind, data }: RunItem): JsonObject {
  const stays = ([key, value]: [string, unknown]) =>
    typeof value === 'boolean' || typeof value === 'number' || facts.includes(key);
  const text = kind === 'tool_result' ? 'output' : kind === 'note' && 'text' in data && 'text';
  return { ...Object.fromEntries(Object.entries(data).filter(stays)), ...(text && { [text]: deletedText }) };
}
