import { existsSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import type { NumberedList, NumbersLists, OwnNumbers } from '../../../common/records/numbers.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { guarded, guardedAsync, type Log } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import type { Database } from '../../storage/database.ts';
import type { EventBus } from '../../storage/event-bus.ts';
import { announceNumber } from '../../storage/numbers/registration.ts';
import { followMovedIds } from '../restamp/follow-moved-ids.ts';
import { JournalMoves } from '../restamp/journal-moves.ts';
import { IdsWouldMove } from '../restamp/restamp-ids.ts';
import { mergeInThread } from '../thread/merge-in-thread.ts';
import { type ListsMerge, mergeLists } from './merge-lists.ts';
import type { NumberingResult } from './numbering-result.ts';

const sliceMs = 15;
const triesInThread = 4;
const quietMs = 1000;

export interface MergerOptions {
  db: Database;
  clock: Clock;
  log: Log;
  bus: EventBus;
  paths: Pick<DataPaths, 'data' | 'workspace'>;
  /** Runs a step while no agent works here: whatever a turn holds, and what its model has read, names records by id. */
  betweenTurns<T>(step: () => T | Promise<T>): Promise<T>;
  /** The bundle of `merge-worker.ts`. Without one, moving the ids of a large company holds up all else. */
  workerFile?: string | URL;
}

/** The versions of shared records, whose stamps and keys carry numbers. */
export interface NumberedVersions {
  settleMany(): Promise<void>;
  /** Right before numbers may move. */
  settle(): void;
  /** They have followed in the database. `journal`: until then, what the agents did still names old ids. */
  renumbered(moves: NumberingResult, journal: Promise<void>): void;
}

/** What to merge, decided in the step in which it begins. */
export type Given = () => { lists: NumbersLists; me?: OwnNumbers; follows?: boolean };

interface Told {
  message: string;
  /** Announced in any case. */
  placed?: { [List in NumberedList]?: number };
}

/** Merges lists of users and devices into this PC's, and lets all that carries a number follow. */
export class ListsMerger {
  readonly #moving = new SerialQueue();
  journalFollowed = Promise.resolve();

  constructor(
    private readonly options: MergerOptions,
    private readonly versions: () => NumberedVersions | undefined,
  ) {
    // The last runtime may have ended on the way.
    guarded(options.log, 'numbers: steps of runs keep old ids', () => new JournalMoves(options.db).followAll());
  }

  /** Ids move only between turns; a merge that moves none, as nearly all, disturbs nobody. */
  async merge(given: Given, told: Told): Promise<NumberingResult> {
    try {
      return this.#mergeHere(given, told, false);
    } catch (error) {
      if (!(error instanceof IdsWouldMove)) throw error;
    }
    return new Promise((resolve, reject) => {
      const move = async () => {
        resolve(await this.#moveIds(given, told));
        // The caller goes on, but the agents read there what they did.
        await this.journalFollowed;
      };
      this.#moving.run(() => this.options.betweenTurns(move)).catch(reject);
    });
  }

  async #moveIds(given: Given, told: Told): Promise<NumberingResult> {
    const { db, workerFile, log } = this.options;
    const versions = this.versions();
    for (let tries = 0; workerFile && existsSync(workerFile) && tries < triesInThread; tries++) {
      await versions?.settleMany();
      versions?.settle();
      const outcome = await mergeInThread(db, workerFile, this.#mergeOf(given), (result) => this.#merged(result, told));
      if (typeof outcome === 'object') return outcome.done;
      log.info('numbers: the thread that moves ids did not finish', { outcome });
      if (outcome === 'failed') break;
      await sleep(quietMs, undefined, { ref: false });
    }
    await versions?.settleMany();
    return this.#mergeHere(given, told, true);
  }

  #mergeHere(given: Given, told: Told, mayMoveIds: boolean): NumberingResult {
    const { db } = this.options;
    return db.tx(() => {
      this.versions()?.settle();
      const result = mergeLists(db, this.#mergeOf(given), mayMoveIds);
      db.afterCommit(() => this.#merged(result, told));
      return result;
    });
  }

  #mergeOf(given: Given): ListsMerge {
    return { ...given(), hasVersions: this.versions() !== undefined, at: this.options.clock.now() };
  }

  /** Announces every entry whose number moved or that was copied anew, once what is named after ids has followed. */
  #merged(result: NumberingResult, { message, placed = {} }: Told): NumberingResult {
    const { db, paths, log, bus } = this.options;
    const { users, devices, ids, restamped } = result;
    if (ids.length > 0) this.journalFollowed = this.#followJournal();
    this.versions()?.renumbered(result, this.journalFollowed);
    if (ids.length > 0) {
      followMovedIds(db, paths, log);
      guarded(log, 'numbers: an announcement failed', () => bus.emit('ids.moved', { ids }));
    }
    for (const list of ['users', 'devices'] as const) {
      const numbers = new Set([...result[list].map(([, to]) => to), ...(result.copied?.[list] ?? []), placed[list]]);
      for (const n of numbers) if (n !== undefined) announceNumber(db, list, n);
    }
    if (users.length + devices.length + restamped > 0) log.info(message, { users, devices, restamped });
    return result;
  }

  async #followJournal(): Promise<void> {
    const { db, log } = this.options;
    const journal = new JournalMoves(db);
    await guardedAsync(log, 'numbers: steps of runs keep old ids', async () => {
      do await nextRound();
      while (db.isOpen && journal.follow(sliceMs));
    });
  }
}
