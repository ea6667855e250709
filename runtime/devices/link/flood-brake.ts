import { mebibyte } from '../../../common/sizes.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { CallLanes } from './call-lanes.ts';

/** Callers of this version never come so far: they wait at their end. */
const slowed = { calls: 1000, bytes: 8 * mebibyte };
const tooMuch = { calls: 10_000, bytes: 32 * mebibyte };
/** Between the calls stand answers that what runs here may wait for, and signs of life. */
const lookMs = 5 * secondMs;

interface Parts {
  calls: CallLanes;
  channel: { pause(): void; resume(): void };
  timers: Timers;
  /** The other side sends on, although its calls wait. */
  flooded(): void;
}

/** Slows a link whose calls have to wait, as far as its wire can, and tells of one that sends on regardless. */
export class FloodBrake {
  #look: unknown;

  constructor(private readonly parts: Parts) {}

  /** After each message, and each call that is over. */
  check(): void {
    const { calls, channel, timers, flooded } = this.parts;
    if (exceeds(calls.waiting, tooMuch)) flooded();
    else if (exceeds(calls.waiting, slowed)) {
      channel.pause();
      this.#look ??= timers.set(() => this.release(), lookMs);
    } else if (this.#look !== undefined) this.release();
  }

  release(): void {
    this.parts.timers.clear(this.#look);
    this.#look = undefined;
    this.parts.channel.resume();
  }
}

function exceeds(waiting: CallLanes['waiting'], most: CallLanes['waiting']): boolean {
  return waiting.calls > most.calls || waiting.bytes > most.bytes;
}
