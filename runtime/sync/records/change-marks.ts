import { errorText } from '../../../common/errors.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { SyncRecords } from './sync-records.ts';

const atOnce = 500;
const sliceMs = 15;

interface Mark {
  kind: string;
  key: string;
  at: number;
}

/** What has changed in the database since its last stamp. */
export class ChangeMarks {
  constructor(private readonly records: SyncRecords) {}

  /** Takes the bulk of many marks in pauses; `settle` then has little left. */
  async settleMany(): Promise<void> {
    while (this.#read(atOnce).length === atOnce && this.records.self()) {
      this.#settleSome(sliceMs);
      await nextRound();
    }
  }

  settle(): void {
    while (this.#read(1).length > 0 && this.records.self()) this.#settleSome();
  }

  #read(limit: number): Mark[] {
    return this.records.services.db.all('SELECT kind, key, at FROM sync_marks LIMIT +?', [limit]);
  }

  #settleSome(withinMs = Number.POSITIVE_INFINITY): void {
    const { services, stamps } = this.records;
    const marks = this.#read(atOnce).sort((a, b) => a.at - b.at);
    const until = performance.now() + withinMs;
    services.db.tx(() =>
      stamps.reserve(marks.length, () => {
        for (const mark of marks) {
          if (performance.now() > until) return;
          this.#settleOne(mark);
        }
      }),
    );
  }

  #settleOne({ kind: name, key, at }: Mark): void {
    const { db, log } = this.records.services;
    db.run('DELETE FROM sync_marks WHERE kind = ? AND key = ?', [name, key]);
    const kind = this.records.kind(name);
    if (!kind || kind.isOutside) return;
    try {
      db.tx(() => this.records.recordChange(kind, key, at));
    } catch (error) {
      log.warn('sync change not recorded', { kind: name, key, error: errorText(error) });
      // A record that has no stamp now gets it when the next device links up.
      this.records.fullyStamped.delete(name);
    }
  }
}
