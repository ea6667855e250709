import type { LookFrame } from '../../../common/methods/calls.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { EventBus } from '../../storage/event-bus.ts';

const answerMs = 4 * secondMs;

interface Look {
  callId: string;
  /** The sharing device's key. */
  device: string;
  /** The agent's name. */
  by: string;
  seconds: number;
}

interface Waiting {
  device: string;
  answer(frames?: LookFrame[]): void;
}

/** Agents look at what a device shares in a call: its page is asked, and sends pictures only then. */
export class LookRequests {
  readonly #waiting = new Map<number, Waiting>();
  #lastId = 0;

  constructor(
    private readonly bus: Pick<EventBus, 'emit'>,
    private readonly timers: Timers,
  ) {}

  /** An empty list from a device that could take no picture; nothing when it does not answer in time. */
  ask({ seconds, ...look }: Look, signal: AbortSignal): Promise<LookFrame[] | undefined> {
    const requestId = ++this.#lastId;
    return new Promise((resolve) => {
      const answer = (frames?: LookFrame[]) => {
        this.timers.clear(timer);
        signal.removeEventListener('abort', giveUp);
        this.#waiting.delete(requestId);
        resolve(frames);
      };
      const giveUp = () => answer();
      const timer = this.timers.set(giveUp, answerMs + seconds * secondMs);
      signal.addEventListener('abort', giveUp);
      this.#waiting.set(requestId, { device: look.device, answer });
      this.bus.emit('calls.look', { ...look, requestId, frames: Math.max(1, seconds) });
    });
  }

  /** Only the device that was asked answers. */
  answered(requestId: number, device: string, frames: LookFrame[]): boolean {
    const waiting = this.#waiting.get(requestId);
    if (waiting?.device !== device) return false;
    waiting.answer(frames);
    return true;
  }
}
