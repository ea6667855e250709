import type { PeerAnswer } from '../../../common/devices/peer-answer.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { SyncUnit, VersionVector } from '../../../common/records/sync-unit.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { dayMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { PeerMethod } from '../../devices/company/company-rights.ts';
import type { PeerCallOptions } from '../../devices/link/peer-rpc.ts';
import type { Services } from '../../services.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { PendingUnits } from './pending-units.ts';

/** Longer than a device takes to fetch a piece of a file, or to look through a whole one. */
const idleMs = 2 * minuteMs;
const soonMs = 10 * secondMs;

export function unitTag({ kind, key }: Pick<SyncUnit, 'kind' | 'key'>): string {
  return `${kind}/${key}`;
}

/** One time that a device was reached. A link that breaks is not used again. */
export class SyncLink {
  isAlive = true;
  /** The device has all records that this one had when the link came up. Files may still be on their way to it. */
  isOpen = false;
  /** The device has all that this one had when the link came up. Whether this one has all of the device's, `heard` tells. */
  isSteady = false;
  /** This one has all that the device had when the link came up. */
  hasHeard = false;
  /** What the device said it holds. */
  theirs: VersionVector = {};
  /** Changed since. */
  readonly pending = new PendingUnits();
  /** The versions that could not be read, by record: they are not claimed. */
  readonly unread = new Map<string, SyncUnit>();
  /** What waits will go out with a step that has not begun yet. */
  flushing?: Promise<boolean>;
  /** Files that have changed since are on their way. */
  sendingFiles?: Promise<unknown>;
  /** So many pieces of files the device has fetched here. */
  piecesGiven = 0;
  /** The last claim that went out, as JSON. */
  claimed = '';
  /** The starts of this PC of which the device heard as the link came up. */
  toldStarts?: unknown;
  /** The device asked for our lists while the link came up. */
  wasAsked = false;
  /** The device takes our calls one after the other, so the next may be on its way while it works on one. */
  takesInOrder = false;
  /** Where the link-up is, for the log. */
  step = 'start';
  /** Ends the calls that are under way. */
  readonly ended = new AbortController();
  /** Whether it became open before it ended. */
  readonly opened: Promise<boolean>;
  /** Whether it became steady before it ended. */
  readonly ready: Promise<boolean>;
  /** Whether this device got all that the other had when the link came up. Each gives in its own time. */
  readonly heard: Promise<boolean>;
  #open: (isOpen: boolean) => void = () => {};
  #settle: (isSteady: boolean) => void = () => {};
  #hear: (hasAll: boolean) => void = () => {};
  #heardSoon?: Promise<boolean>;
  readonly #turns = new SerialQueue();
  readonly #fileTurns = new SerialQueue();

  #epoch: number;

  constructor(
    public peer: SyncPeer,
    private readonly services: Pick<Services, 'devices' | 'sync'>,
    private readonly onBroken: (link: SyncLink, error: unknown) => void,
  ) {
    this.#epoch = services.sync.records.epoch;
    this.opened = new Promise((resolve) => {
      this.#open = resolve;
    });
    this.ready = new Promise((resolve) => {
      this.#settle = resolve;
    });
    this.heard = new Promise((resolve) => {
      this.#hear = resolve;
    });
  }

  /** One step at a time: what it sends it also reads, so that nothing older overtakes it. A failure breaks the link. */
  inTurn<Result>(step: () => Promise<Result>): Promise<Result> {
    return this.#run(this.#turns, step);
  }

  /** The same for files: a large one may take an hour, and no record waits for it. */
  inFileTurn<Result>(step: () => Promise<Result>): Promise<Result> {
    return this.#run(this.#fileTurns, step);
  }

  #run<Result>(turns: SerialQueue, step: () => Promise<Result>): Promise<Result> {
    return turns.run(async () => {
      try {
        this.#check();
        return await step();
      } catch (error) {
        this.break(error);
        throw error;
      }
    });
  }

  /** Calls with files. As long as the device fetches them here, it is at work, however slow the line may be. */
  async callWithFiles(method: PeerMethod, params: unknown): Promise<PeerAnswer> {
    const givenUp = new AbortController();
    const answer = this.call(method, params, { timeoutMs: dayMs, signal: givenUp.signal });
    const isOver = answer.catch(() => {});
    for (let given = -1; given !== this.piecesGiven; ) {
      given = this.piecesGiven;
      if (await waitAtMost(idleMs, isOver)) return answer;
    }
    givenUp.abort();
    throw new OstrelError('timeout', 'The linked device did not fetch the files.');
  }

  /** Only within a turn. */
  async call(method: PeerMethod, params: unknown, options?: PeerCallOptions): Promise<PeerAnswer> {
    this.#check();
    const answer = await this.services.devices.call(this.peer.id, method, params, options);
    this.#check();
    return answer;
  }

  /** All that waits for this link was read in other numbers, which are no longer those of the same records. */
  get isOutdated(): boolean {
    return this.#epoch !== this.services.sync.records.epoch;
  }

  /** The lists were exchanged over this very link. Says whether numbers moved here. */
  followNumbers(): boolean {
    if (!this.isOutdated) return false;
    this.#epoch = this.services.sync.records.epoch;
    this.pending.clear();
    this.peer = this.services.sync.records.peer(this.peer.id) ?? this.peer;
    return true;
  }

  becameOpen(): void {
    this.isOpen = true;
    this.#open(true);
  }

  becameSteady(): void {
    this.becameOpen();
    this.isSteady = true;
    this.#settle(true);
  }

  heardAll(): void {
    this.hasHeard = true;
    this.#hear(true);
  }

  /** As `heard`, but whoever waits for it together waits no longer than a few seconds: files may take hours. */
  get heardSoon(): Promise<boolean> {
    this.#heardSoon ??= waitAtMost(soonMs, this.heard);
    return this.#heardSoon;
  }

  break(error: unknown): void {
    if (!this.isAlive) return;
    this.end();
    this.onBroken(this, error);
  }

  end(): void {
    this.isAlive = false;
    this.pending.clear();
    this.ended.abort();
    this.#open(false);
    this.#settle(false);
    this.#hear(false);
  }

  #check(): void {
    const { devices } = this.services;
    if (!this.isAlive || this.isOutdated || !devices.isOnline(this.peer.id))
      throw new OstrelError('unavailable', 'link gone');
  }
}
