import type { Dirent } from 'node:fs';
import { basename } from 'node:path';
import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { clamp } from '../../../common/clamp.ts';
import { errorText } from '../../../common/errors.ts';
import { isFileId } from '../../../common/ids.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { dayMs, hourMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import type { Log } from '../../../machine/log/log.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { Environment } from '../../outside/addresses.ts';
import type { Database } from '../../storage/database.ts';
import { MediaRepo } from '../media-repo.ts';
import { FileRepo } from '../store/file-repo.ts';
import { busyWithFile, whereUsed } from './file-uses.ts';
import { notQueued, ReclaimQueue } from './reclaim-queue.ts';
import { isPartFile, removeStale } from './remove-stale.ts';
import type { TextFolders } from './use-kinds.ts';

const defaultGraceMs = minuteMs;
const maxTries = 20;
const maxEnqueued = 5000;
const batchSize = 8;
const maxPerDrain = 400;
const maxPerReconcile = 200;
const maxWaitMs = 30 * minuteMs;
/** What was long in use is seldom dropped soon. */
const [watchedFirst, watchedLast] = [dayMs, 30 * dayMs];

interface ReclaimerOptions {
  db: Database;
  clock: Clock;
  log: Log;
  /** Where the store writes its parts. */
  tempDir: string;
  folders: TextFolders;
  /** Called before files go: notes and pages that were written by hand may name them by now. */
  readNotes?(): Promise<void>;
  /**
   * Called before the first file goes: the person may have added it to the library of another PC just now, and its bytes lie
   * here alone. False when a PC that is linked didn't say.
   */
  hearLibraries?(): Promise<boolean>;
  /** A file stays at least this long after it was last stored. */
  graceMs?: number;
  timers?: Timers;
  remove(id: string): boolean;
  storedAt(id: string): number | undefined;
  /** Its bytes are still to come from another PC, which goes on where a cut has left off. */
  isComing?(id: string): boolean;
}

/** A test may shorten the grace, never lengthen it. */
export function fileGraceMs(env: Environment): number {
  const given = env.OSTREL_TEST_FILE_GRACE_MS ?? '';
  return /^\d+$/.test(given) ? Math.min(Number(given), defaultGraceMs) : defaultGraceMs;
}

/** Nothing counts references: this decides for each queued file whether anything still uses it. */
export class FileReclaimer {
  readonly #queue: ReclaimQueue;
  readonly #timers: Timers;
  readonly #graceMs: number;
  #running?: Promise<void>;
  #sweeping?: Promise<void>;
  #again = false;
  #disposed = false;
  #timer?: unknown;

  constructor(private readonly options: ReclaimerOptions) {
    this.#queue = new ReclaimQueue(options.db);
    this.#timers = options.timers ?? unrefTimers;
    this.#graceMs = options.graceMs ?? defaultGraceMs;
  }

  get queued(): number {
    return this.#queue.size;
  }

  get armed(): boolean {
    return this.#timer !== undefined;
  }

  enqueue(ids: readonly string[], notBefore = 0): number {
    const wanted = this.#disposed ? [] : [...new Set(ids)].filter(isFileId).slice(0, maxEnqueued);
    if (wanted.length === 0) return 0;
    this.#queue.add(wanted, Math.max(this.options.clock.now(), notBefore));
    this.#schedule();
    return wanted.length;
  }

  /** From now on the file is looked at regularly, until nothing uses it any more. */
  watch(ids: readonly string[]): void {
    if (this.#disposed || ids.length === 0) return;
    this.#queue.watch(ids.filter(isFileId), this.options.clock.now() + watchedFirst);
    if (!this.armed && !this.#running) this.#arm();
  }

  /** At a start: takes up what the last run left. */
  reconcile(): void {
    if (this.#disposed) return;
    const { db, clock, log } = this.options;
    guarded(log, 'file clean-up reconcile failed', () => {
      this.#queue.endBackOffs(clock.now());
      const orphans = notQueued(db, new MediaRepo(db).orphanedLinks(maxPerReconcile));
      this.#queue.add(orphans, clock.now());
      if (orphans.length > 0) log.info('files of deleted chats queued for clean-up', { files: orphans.length });
    });
    this.#sweeping ??= this.#sweep().finally(() => {
      this.#sweeping = undefined;
    });
    this.#schedule();
  }

  async idle(): Promise<void> {
    while (this.#running || this.#sweeping) await Promise.all([this.#running, this.#sweeping]);
  }

  dispose(): void {
    this.#disposed = true;
    this.#disarm();
  }

  #schedule(): void {
    this.#again = true;
    this.#running ??= guardedAsync(this.options.log, 'file clean-up failed', () => this.#drain()).finally(() => {
      this.#running = undefined;
      if (this.#again && !this.#disposed) this.#schedule();
    });
  }

  async #drain(): Promise<void> {
    await nextRound();
    this.#again = false;
    const handled = new Set<string>();
    let mayRemove: boolean | undefined;
    if (this.#queue.due(this.options.clock.now(), 1).length > 0) await this.options.readNotes?.();
    while (!this.#disposed && handled.size < maxPerDrain) {
      const batch = this.#queue.due(this.options.clock.now(), batchSize);
      if (batch.length === 0 || batch.some((id) => handled.has(id))) break;
      for (const id of batch) {
        if (this.#disposed) return;
        handled.add(id);
        const settle = () =>
          guarded(this.options.log, 'file clean-up step failed', () => this.#settle(id, mayRemove === true), { id });
        let settled = settle();
        if (settled === 'unused' && mayRemove === undefined) {
          mayRemove = (await this.options.hearLibraries?.()) ?? true;
          if (this.#disposed) return;
          settled = settle();
        }
        if (settled !== true) this.#backOff(id);
        // In an old company each file is sought among many rows.
        await nextRound();
      }
    }
    if (handled.size >= maxPerDrain) this.#again = true;
    if (!this.#disposed) this.#arm();
  }

  /** False when it has to be tried again, "unused" when it would go. An entry leaves the queue only after its decision. */
  #settle(id: string, mayRemove: boolean): boolean | 'unused' {
    const { db, log, clock, remove, storedAt } = this.options;
    const file = new FileRepo(db).get(id);
    const graceEnd = file ? Math.max(file.createdAt, storedAt(id) ?? 0) + this.#graceMs : 0;
    if (graceEnd > clock.now()) {
      this.#queue.postpone(id, graceEnd);
      return true;
    }
    const verdict = file ? this.#verdictOn(id) : 'unused';
    if (verdict === 'unused' && file && !mayRemove) return verdict;
    if (verdict === 'busy' || (verdict === 'unused' && !remove(id))) return false;
    this.#queue.drop(id);
    if (verdict === 'used')
      this.#queue.watch([id], clock.now() + clamp(clock.now() - (file?.createdAt ?? 0), watchedFirst, watchedLast));
    if (verdict === 'unused' && file) log.debug('file reclaimed', { id, bytes: file.size });
    return true;
  }

  #verdictOn(id: string): 'used' | 'busy' | 'unused' {
    const { db, clock, folders } = this.options;
    const rows = new MediaRepo(db);
    const media = rows.get(id);
    const isLibraryMedia = media && !media.conversationId && (media.description || media.tags);
    if (isLibraryMedia) return 'used';
    if (busyWithFile(db, id)) return 'busy';
    const use = whereUsed(db, id, folders, clock.now());
    const isKept = rows.isKept(id);
    if (use && rows.isOrphaned(id) && (use.shown || !isKept)) {
      db.tx(() => {
        // What was said of the file in the deleted chat goes with it, unless the agents of its next chat read it already.
        if (!use.shown) rows.describe(id, {}, clock.now());
        rows.relink(id, use.conversationId, clock.now());
      });
    }
    return use || isKept ? 'used' : 'unused';
  }

  #backOff(id: string): void {
    const tries = Math.min(maxTries, this.#queue.tries(id) + 1);
    const row = { ...backoffTable.work, first: Math.min(backoffTable.work.first, Math.max(this.#graceMs, secondMs)) };
    this.#queue.postpone(id, this.options.clock.now() + backoffDelay(tries, row), tries);
  }

  #arm(): void {
    this.#disarm();
    const dueAt = this.#queue.earliestDue();
    if (dueAt === undefined) return;
    const leftMs = dueAt - this.options.clock.now();
    const waitMs = leftMs > 0 ? Math.min(maxWaitMs, leftMs) : Math.max(this.#graceMs, secondMs);
    this.#timer = this.#timers.set(() => this.#schedule(), waitMs);
  }

  #disarm(): void {
    this.#timers.clear(this.#timer);
    this.#timer = undefined;
  }

  async #sweep(): Promise<void> {
    const { tempDir, clock, log, isComing } = this.options;
    const concerns = (entry: Dirent) => isPartFile(entry) && !isComing?.(basename(entry.name, '.part'));
    const before = clock.now() - hourMs;
    try {
      const files = await removeStale(tempDir, { before, concerns, maxEntries: maxPerReconcile });
      if (files > 0) log.info('removed parts of interrupted file writes', { files });
    } catch (error) {
      log.debug('temp parts not swept', { error: errorText(error) });
    }
  }
}
