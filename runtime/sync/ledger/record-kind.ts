import { asNumber, asObject, isPlainObject, type JsonObject } from '../../../common/json.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { noteToParts } from '../../splits/tools/tell/deliver-note.ts';
import { JournalWords } from '../../storage/runs/journal-words.ts';
import { clearSteps } from '../../turns/journal/forget-steps.ts';
import { forGood, refTarget } from '../../turns/ledger/context-item.ts';
import { ThreadStore } from '../../turns/ledger/thread-store.ts';
import { forgetSessionsWhenIdle } from '../../turns/sessions/drop-sessions.ts';
import type { Arrival, HowWritten, RecordKind } from '../kinds/sync-kind.ts';
import { cameApart } from '../moves/came-apart.ts';
import { branchLine, keepMoveLine, partsLine } from '../moves/move-lines.ts';
import { takeUpReading } from '../moves/take-up-reading.ts';
import { rowKey, travels } from './mark-record-changes.ts';
import { keyOfRow, placeRow, readRow, rowAt, rowColumns } from './record-row.ts';
import { importRunRecords, runRecords } from './run-records.ts';

const columns = rowColumns.map(({ name }) => `"${name}"`).join();
const inRow = 'agent_id = ? AND conversation_id = ? AND item_id = ?';

/** What agents have read, said and done, so that each goes on on another PC where it was. */
export class ContextRecordKind implements RecordKind {
  readonly name = 'record';
  /** The agents whose rows came in this call. */
  readonly #arrived = new Set<string>();

  constructor(private readonly services: Services) {}

  keys(): string[] {
    const sql = `SELECT ${rowKey('c')} AS key FROM context_items c WHERE c.${travels}
      AND NOT EXISTS (SELECT 1 FROM sync_units WHERE kind = 'record' AND key = ${rowKey('c')}) ORDER BY c.rowid`;
    return this.services.db.all<{ key: string }>(sql).map(({ key }) => key);
  }

  has(key: string): boolean {
    return this.#row(key, '1') !== undefined;
  }

  read(key: string): JsonObject | undefined {
    const row = this.#row(key, columns);
    const store = row && this.#store(key);
    if (!store) return undefined;
    const itemId = row.state === 'hidden' ? undefined : refTarget({ ref: String(row.ref) }, 'item');
    const originals = itemId ? runRecords(this.services.db, [itemId]) : undefined;
    const isPinned = row.pinned_until !== null && row.pinned_until !== forGood;
    return {
      row,
      ...(originals && originals.items.length > 0 && { originals }),
      wording: store.wording(String(row.item_id)),
      ...(isPinned && { turns: store.head().turns }),
    };
  }

  /** Each PC gives a row a place of its own where that of another PC is taken. */
  compared({ row }: JsonObject): JsonObject {
    const { order: _, ...facts } = asObject(row);
    return facts;
  }

  write(key: string, state: JsonObject, { from }: Arrival): HowWritten {
    const row = readRow(asObject(state.row));
    if (!row || keyOfRow(row) !== key) throw new Error('not a record entry');
    const renamed = importRunRecords(this.services, asObject(state.originals), { from: from.id, newIds: true });
    const target = renamed.get(refTarget({ ref: String(row.ref) }, 'item') ?? '');
    placeRow(this.services, target ? { ...row, ref: `item:${target}` } : row, from.id);
    const store = this.#store(key);
    if (isPlainObject(state.wording)) store?.saveWording(row.item_id, state.wording);
    store?.countTurns(asNumber(state.turns) ?? 0);
    return undefined;
  }

  drop(key: string): void {
    const store = this.#store(key);
    const item = store?.get(rowAt(key)?.itemId ?? '');
    if (!item) return;
    store?.remove([item]);
    // What that PC had sent along went with it.
    const steps = new JournalWords(this.services.db).step(refTarget(item, 'item') ?? '');
    clearSteps(
      this.services,
      steps.filter(({ runId }) => this.services.runs.get(runId)?.deviceId !== undefined),
    );
  }

  /** An agent that works here reads in its next turn what has come. */
  emit(key: string, { from }: Arrival, existed: boolean): void {
    const { services } = this;
    const agentId = rowAt(key)?.agentId ?? '';
    if (!services.agents.get(agentId) || services.pcs.agentElsewhere(agentId)) return;
    if (!existed && cameApart(services.kv, agentId)) {
      const line = branchLine(services, services.pcs.store.get(from.id));
      keepMoveLine(services, agentId, line);
      // They began with their briefs alone, and hear nothing of the record.
      noteToParts(services, agentId, `${line} ${partsLine}`);
      services.turns.partsHeard(agentId);
    }
    if (this.#arrived.size === 0) queueMicrotask(() => this.#allArrived());
    if (!this.#arrived.has(agentId)) forgetSessionsWhenIdle(services, agentId);
    this.#arrived.add(agentId);
  }

  /** After a restore, its lines come back from other PCs as new ones, though it has answered them. */
  #allArrived(): void {
    const { services } = this;
    const isRestored = services.sync.records?.stamps.areIncomplete;
    for (const agentId of isRestored ? this.#arrived : [])
      guarded(services.log, 'an agent reads lines anew after the restore', () => takeUpReading(services, agentId), {
        agentId,
      });
    this.#arrived.clear();
  }

  #row(key: string, what: string) {
    const at = rowAt(key);
    const sql = `SELECT ${what} FROM context_items WHERE ${inRow}`;
    return at && this.services.db.get(sql, [at.agentId, at.thread, at.itemId]);
  }

  #store(key: string): ThreadStore | undefined {
    const at = rowAt(key);
    return at && new ThreadStore(this.services, at.agentId, at.thread);
  }
}
