import { numberOrUndefined } from '../../../common/columns.ts';
import { asNumber, asObject } from '../../../common/json.ts';
import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';

export const reclaimNamespace = 'files.reclaim';

interface Entry {
  tries?: number;
  /** It is in use, or was when somebody last looked, and is looked at again when it is due. */
  watched?: true;
}

/** The files that wait for clean-up, as key-value rows whose time is when they are due. */
export class ReclaimQueue {
  readonly #kv: KvStore;

  constructor(private readonly db: Database) {
    this.#kv = new KvStore(db);
  }

  get size(): number {
    return Number(this.db.get('SELECT count(*) AS size FROM kv WHERE ns = ?', [reclaimNamespace])?.size);
  }

  /** A file that was queued before starts afresh. */
  add(ids: string[], dueAt: number): void {
    this.db.tx(() => {
      for (const id of ids) this.#kv.set(reclaimNamespace, id, {}, dueAt);
    });
  }

  /** An entry that comes up sooner stays. One that only gave an upload time to be used has served its purpose. */
  watch(ids: readonly string[], dueAt: number): void {
    const stays = "SELECT 1 FROM kv WHERE ns = ? AND key = ? AND (value ->> '$.watched' OR updated_at <= ?)";
    for (const id of ids)
      if (!this.db.get(stays, [reclaimNamespace, id, dueAt]))
        this.#kv.set(reclaimNamespace, id, { watched: true } satisfies Entry, dueAt);
  }

  drop(id: string): void {
    this.#kv.delete(reclaimNamespace, id);
  }

  tries(id: string): number {
    return asNumber(asObject(this.#kv.get(reclaimNamespace, id)).tries) ?? 0;
  }

  postpone(id: string, dueAt: number, tries = this.tries(id)): void {
    if (this.#kv.has(reclaimNamespace, id)) this.#kv.set(reclaimNamespace, id, tries > 0 ? { tries } : {}, dueAt);
  }

  due(now: number, limit: number): string[] {
    const sql = 'SELECT key FROM kv WHERE ns = ? AND updated_at <= ? ORDER BY updated_at, key LIMIT +?';
    return this.db.all(sql, [reclaimNamespace, now, limit]).map(({ key }) => String(key));
  }

  earliestDue(): number | undefined {
    return numberOrUndefined(
      this.db.get('SELECT min(updated_at) AS due FROM kv WHERE ns = ?', [reclaimNamespace])?.due,
    );
  }

  endBackOffs(now: number): void {
    const sql = "UPDATE kv SET updated_at = :now WHERE ns = :ns AND updated_at > :now AND value ->> '$.tries' > 0";
    this.db.run(sql, { ns: reclaimNamespace, now });
  }
}

/** Those that nobody has offered yet. */
export function notQueued(db: Database, ids: readonly string[]): string[] {
  const kv = new KvStore(db);
  const entry = (id: string) => kv.get<Entry>(reclaimNamespace, id);
  return ids.filter((id) => entry(id)?.watched ?? !entry(id));
}
