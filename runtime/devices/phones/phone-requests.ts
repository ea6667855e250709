import { mebibyte } from '../../../common/sizes.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';

/** The hub takes more of one client at once, and refuses what goes beyond. */
const maxRunning = 48;
const maxRunningOfMethod = 8;
/** With so much of a method's answers here, or about to be, its next request waits. */
const roomOfMethod = 4 * mebibyte;
/** A request that runs longer waits for something else, and keeps no room from others. */
const slowMs = secondMs;
const maxWaitingBytes = 16 * mebibyte;
/** What the shortest request takes here. */
const leastBytes = 512;
/** Further methods, which only a hostile phone makes up, share one. */
const maxLanes = 200;

export interface PhoneRequest {
  id: number;
  method: string;
  /** The whole request, or its bytes. */
  given: unknown;
}

interface Running {
  id: number;
  lane: Lane;
  isSlow: boolean;
}

/** The requests for one method. */
interface Lane {
  /** With their sizes. */
  waiting: Map<PhoneRequest, number>;
  running: Set<Running>;
  unsentBytes: number;
  largestAnswer: number;
}

/**
 * What a phone asks for counts until its answer has left. So whoever asks for many files at once over a slow line has
 * requests waiting here, and not all of their answers. Each method has a room of its own: short questions wait for no files.
 */
export class PhoneRequests {
  readonly #lanes = new Map<string, Lane>();
  readonly #running = new Set<Running>();
  #waitingBytes = 0;
  #look: unknown;

  constructor(
    private readonly timers: Timers,
    private readonly begin: (request: unknown) => void,
  ) {}

  /** Says whether there is room for one more. `plain`: as it came. */
  add(request: PhoneRequest, plain: Uint8Array): boolean {
    const bytes = leastBytes + plain.length;
    if (this.#waitingBytes + bytes > maxWaitingBytes) return false;
    const lane = this.#laneOf(request.method);
    lane.waiting.set(request, bytes);
    this.#waitingBytes += bytes;
    this.#advance(lane);
    // Read, it may take many times the room.
    if (lane.waiting.has(request)) request.given = plain;
    return true;
  }

  /** Gives the function to call once the answer has left. */
  answered(id: number, bytes: number): (() => void) | undefined {
    const request = [...this.#running].find((running) => running.id === id);
    if (!request) return undefined;
    const { lane } = request;
    for (const running of [this.#running, lane.running]) running.delete(request);
    lane.unsentBytes += bytes;
    lane.largestAnswer = Math.max(lane.largestAnswer, bytes);
    // The hub counts it until this round is over.
    if (this.#waitingBytes > 0) setImmediate(() => this.#advanceAll());
    return () => {
      lane.unsentBytes -= bytes;
      this.#advanceAll();
    };
  }

  #laneOf(method: string): Lane {
    const name = this.#lanes.has(method) || this.#lanes.size < maxLanes ? method : '';
    const lane = this.#lanes.get(name) ?? { waiting: new Map(), running: new Set(), unsentBytes: 0, largestAnswer: 0 };
    this.#lanes.set(name, lane);
    return lane;
  }

  #advanceAll(): void {
    for (const [name, lane] of this.#lanes) {
      this.#advance(lane);
      if (lane.running.size + lane.unsentBytes + lane.waiting.size === 0) this.#lanes.delete(name);
    }
  }

  #advance(lane: Lane): void {
    for (const [request, bytes] of lane.waiting) {
      if (this.#running.size >= maxRunning || !this.#hasRoom(lane)) return;
      lane.waiting.delete(request);
      this.#waitingBytes -= bytes;
      const begun = { id: request.id, lane, isSlow: false };
      for (const running of [this.#running, lane.running]) running.add(begun);
      this.begin(request.given);
    }
  }

  #hasRoom({ running, unsentBytes, largestAnswer }: Lane): boolean {
    if (running.size >= maxRunningOfMethod || unsentBytes >= roomOfMethod) return false;
    const soon = [...running].filter(({ isSlow }) => !isSlow).length * largestAnswer;
    if (unsentBytes + soon < roomOfMethod) return true;
    this.#look ??= this.timers.set(() => this.#lookAgain(), slowMs);
    return false;
  }

  #lookAgain(): void {
    this.#look = undefined;
    for (const request of this.#running) request.isSlow = true;
    this.#advanceAll();
  }
}
