import { existsSync } from 'node:fs';
import { toJson } from '../../../../common/columns.ts';
import { hourMs } from '../../../../common/time/durations.ts';
import { linesShowing } from '../../../media/clean-up/file-uses.ts';
import { namedFiles } from '../../../media/clean-up/named-files.ts';
import type { Services } from '../../../services.ts';
import { KvStore } from '../../../storage/kv-store.ts';
import { pauses } from '../mirror/pauses.ts';

const ns = 'files.elsewhere';

/** A stored file whose bytes are not here. The time of its row says when to fetch it next. */
interface Elsewhere {
  /** The person's PCs that have it. */
  on: string[];
  /** Those that may: an older version of the app does not say. No other copy is given up for theirs. */
  maybeOn?: string[];
  tries?: number;
}

/**
 * Which stored files that something here names have their bytes on other PCs, and on which of them. The person's PCs are asked
 * as they link, so it is known while they are away.
 */
export class FilesElsewhere {
  readonly #kv: KvStore;
  #lookedAt = Number.NEGATIVE_INFINITY;

  constructor(private readonly services: Pick<Services, 'db' | 'clock' | 'files' | 'pcs' | 'numbers'>) {
    this.#kv = new KvStore(services.db);
  }

  /** A record names these. Gives those that have to come from elsewhere, and are news. */
  named(ids: readonly string[]): string[] {
    const { files, db } = this.services;
    const isFile = (id: string) => files.get(id) !== undefined || linesShowing(db, id, 1).length > 0;
    return ids.filter((id) => !existsSync(files.path(id)) && isFile(id) && this.#add(id));
  }

  has(id: string): boolean {
    return this.#kv.has(ns, id);
  }

  /** Its bytes are here, or nothing needs them any more. */
  forget(id: string): void {
    if (this.has(id)) this.#kv.delete(ns, id);
  }

  /** For what changed on the disk or by a restore. Not again within the hour. */
  async lookThrough(): Promise<void> {
    const { db, clock, files } = this.services;
    if (Math.abs(clock.now() - this.#lookedAt) < hourMs) return;
    this.#lookedAt = clock.now();
    const pause = pauses();
    for (const id of this.all()) {
      if (existsSync(files.path(id))) this.forget(id);
      await pause();
    }
    for (const id of namedFiles(db)) {
      if (!existsSync(files.path(id))) this.#add(id);
      await pause();
    }
  }

  all(): string[] {
    return this.#kv.keys(ns);
  }

  /** That PC was asked for these, and has some of them. Without an answer it may have them all. */
  answered(pcId: string, asked: readonly string[], has?: ReadonlySet<string>): void {
    const { clock } = this.services;
    const others = (ids: readonly string[]) => ids.filter((id) => id !== pcId);
    this.#kv.together(() => {
      for (const id of asked) {
        const known = this.#kv.get<Elsewhere>(ns, id);
        if (!known) continue;
        const { on, maybeOn = [] } = known;
        const [isOn, mayBeOn] = [has?.has(id) ?? on.includes(pcId), !has && !on.includes(pcId)];
        if (on.includes(pcId) === isOn && maybeOn.includes(pcId) === mayBeOn) continue;
        const now: Elsewhere = { on: isOn ? [...others(on), pcId] : others(on) };
        now.maybeOn = mayBeOn ? [...others(maybeOn), pcId] : others(maybeOn);
        this.#kv.set(ns, id, now, clock.now());
      }
    });
  }

  /** What one of these PCs has. */
  on(pcIds: readonly string[]): string[] {
    return this.#rowsOn(pcIds).map(({ id }) => id);
  }

  /** Those to fetch now that one of these PCs has, the newest first. */
  due(pcIds: readonly string[], limit: number): string[] {
    return this.#rowsOn(pcIds, { now: this.services.clock.now(), limit }).map(({ id }) => id);
  }

  /** When the next one is due. */
  nextAt(pcIds: readonly string[]): number | undefined {
    const times = this.#rowsOn(pcIds).map(({ at }) => at);
    return times.length > 0 ? times.reduce((first, at) => Math.min(first, at)) : undefined;
  }

  /** The others go first. */
  postpone(id: string, waitMs: (tries: number) => number): void {
    const known = this.#kv.get<Elsewhere>(ns, id);
    if (!known) return;
    const tries = (known.tries ?? 0) + 1;
    this.#kv.set(ns, id, { ...known, tries } satisfies Elsewhere, this.services.clock.now() + waitMs(tries));
  }

  /** Those that are lost with these PCs. */
  aloneOn(...pcIds: readonly string[]): string[] {
    const staying = new Set(this.services.pcs.own(({ id }) => !pcIds.includes(id)).map(({ id }) => id));
    return this.#rowsOn(pcIds).flatMap(({ id, on }) => (on.some((other) => staying.has(other)) ? [] : id));
  }

  /** What the person's other PCs have, and this one lacks. */
  missing(): { files: number; pcs: string[] } {
    const own = this.services.pcs.own();
    const rows = this.#rowsOn(own.map(({ id }) => id));
    const on = new Set(rows.flatMap((row) => [...row.on, ...row.maybeOn]));
    return { files: rows.length, pcs: own.flatMap(({ id, name }) => (on.has(id) ? name : [])) };
  }

  #rowsOn(pcIds: readonly string[], { now = Number.MAX_SAFE_INTEGER, limit = -1 } = {}) {
    const rows = this.services.db.all(
      `SELECT kv.key, kv.updated_at, kv.value ->> '$.on' AS pcs, kv.value ->> '$.maybeOn' AS maybe
       FROM kv LEFT JOIN files ON files.id = kv.key
       WHERE kv.ns = :ns AND kv.updated_at <= :now
         AND EXISTS (SELECT 1 FROM json_tree(kv.value) AS pc WHERE pc.atom IN (SELECT value FROM json_each(:pcIds)))
       ORDER BY files.created_at DESC, kv.key LIMIT +:limit`,
      { ns, now, pcIds: toJson(pcIds), limit },
    );
    return rows.map(({ key, updated_at: at, pcs, maybe }) => ({
      id: String(key),
      at: Number(at),
      on: JSON.parse(String(pcs)) as string[],
      maybeOn: JSON.parse(String(maybe ?? '[]')) as string[],
    }));
  }

  /** Until a PC was asked, the one where the file was stored is taken to have it. */
  #add(id: string): boolean {
    const { db, numbers, clock, pcs } = this.services;
    if (this.has(id)) return false;
    const source = db.get("SELECT src FROM sync_units WHERE kind = 'files' AND key = ?", [id])?.src;
    const maker = numbers.device(Number(String(source).split('.')[1]))?.ref;
    const on = maker && !pcs.isThisPc(maker) ? [maker] : [];
    return this.#kv.insert(ns, id, { on } satisfies Elsewhere, clock.now());
  }
}
