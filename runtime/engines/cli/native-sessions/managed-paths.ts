import type { Clock } from '../../../../common/time/clock.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import type { Database } from '../../../storage/database.ts';
import { isVerifiedCliVersion } from '../verified-cli-version.ts';
import { type Measure, measureSettled } from './measure-tail.ts';

export type SessionKey = readonly [engine: string, accountId: string, ref: string];

/** Raise it when transcripts written through the older filter must no longer be resumed. */
const maskerVersion = 1;
const keptMs = 90 * dayMs;
const ofKey = 'engine = ? AND account_id = ? AND session_ref = ?';

/** The seals of the CLIs' native sessions, so that trust in them outlasts a restart. */
export class ManagedPaths {
  constructor(
    private readonly db: Database,
    private readonly clock: Clock,
    private readonly deviceId: () => string,
  ) {
    db.run('DELETE FROM managed_paths WHERE updated_at < ?', [clock.now() - keptMs]);
  }

  /** Rises whenever a secret is added or changed. */
  epoch(): number {
    return this.db.get<{ n: number }>('SELECT n FROM catalog_epoch')?.n ?? 0;
  }

  pending(key: SessionKey, transcript?: string): void {
    this.#write(key, transcript);
  }

  seal(key: SessionKey, transcript: string, measure: Measure, cliVersion?: string): void {
    this.#write(key, transcript, measure, cliVersion);
  }

  transcript(key: SessionKey): string | undefined {
    const row = this.db.get<{ transcript: string | null }>(`SELECT transcript FROM managed_paths WHERE ${ofKey}`, key);
    return row?.transcript ?? undefined;
  }

  remove(key: SessionKey): void {
    this.db.run(`DELETE FROM managed_paths WHERE ${ofKey}`, key);
  }

  /** Whether the transcript still is as this PC sealed it. */
  async warm(key: SessionKey, transcript: string): Promise<boolean> {
    const seal = this.db.get<{ version: string | null; bytes: number | null; tail: string | null }>(
      `SELECT cli_version AS version, transcript_bytes AS bytes, tail_sha256 AS tail FROM managed_paths
       WHERE ${ofKey} AND state = 'ready' AND device_id = ? AND masker_version = ? AND transcript = ?`,
      [...key, this.deviceId(), maskerVersion, transcript],
    );
    if (!seal?.version || !isVerifiedCliVersion(key[0], seal.version)) return false;
    const now = await measureSettled(transcript);
    return !!now && now.bytes === seal.bytes && now.tail === seal.tail;
  }

  #write(key: SessionKey, transcript?: string, measure?: Measure, cliVersion?: string): void {
    const sealed = [cliVersion, transcript, measure?.bytes, measure?.tail].map((value) => value ?? null);
    this.db.run(
      `INSERT OR REPLACE INTO managed_paths (engine, account_id, session_ref, device_id, state, masker_version,
         cli_version, transcript, transcript_bytes, tail_sha256, catalog_epoch, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      [
        ...key,
        this.deviceId(),
        measure ? 'ready' : 'pending',
        maskerVersion,
        ...sealed,
        this.epoch(),
        this.clock.now(),
      ],
    );
  }
}
