import type { PulledVoice, RealtimeEvent } from '../../../common/methods/calls.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { HeldVoice } from '../voices/held-voice.ts';
import type { VoiceEvents } from '../voices/voice-engine.ts';

const eventsKept = 1500;
const pullMs = 25 * secondMs;
const idleMs = 60 * secondMs;

type Untold<Event> = Event extends unknown ? Omit<Event, 'seq'> : never;

interface SessionNeeds {
  timers: Timers;
  ended(reason: string): void;
}

/** What a device hears of a voice over this runtime, until it has fetched it. */
export class RealtimeSession {
  voice?: HeldVoice;
  endReason?: string;
  /** Aborted once the session is over. */
  readonly over = new AbortController();
  #events: RealtimeEvent[] = [];
  #seq = 0;
  #idle: unknown;
  readonly #waiting = new Set<() => void>();

  constructor(
    readonly id: string,
    readonly place: { chatId: string; device: string },
    private readonly needs: SessionNeeds,
  ) {
    this.#watchIdle();
  }

  /** The voice's events as the device's page knows them. */
  readonly heard: Partial<VoiceEvents> = {
    speechStarted: () => this.push({ type: 'interrupted' }),
    answerStarted: () => this.push({ type: 'speaking' }),
    answerDone: () => this.push({ type: 'done' }),
    error: (message) => this.push({ type: 'error', message }),
    closed: (reason) => this.end(reason ?? 'Realtime voice ended.'),
  };

  push(event: Untold<RealtimeEvent>): void {
    this.#events.push({ ...event, seq: ++this.#seq } as RealtimeEvent);
    if (this.#events.length > eventsKept) this.#events.shift();
    this.#wake();
  }

  /** What came after this event. Waits for something to come. */
  async pull(after: number, signal: AbortSignal): Promise<PulledVoice> {
    this.#events = this.#events.filter(({ seq }) => seq > after);
    if (this.#events.length === 0 && this.endReason === undefined && !signal.aborted) await this.#news(signal);
    const events = this.#events.filter(({ seq }) => seq > after);
    const closed = this.endReason !== undefined && { closed: this.endReason };
    return { events, next: events.at(-1)?.seq ?? Math.max(after, this.#seq), ...closed };
  }

  end(reason: string): void {
    if (this.endReason !== undefined) return;
    this.endReason = reason;
    this.needs.timers.clear(this.#idle);
    this.over.abort();
    this.voice?.close();
    this.#wake();
    this.needs.ended(reason);
  }

  async #news(signal: AbortSignal): Promise<void> {
    const { timers } = this.needs;
    timers.clear(this.#idle);
    await new Promise<void>((resolve) => {
      const done = () => {
        timers.clear(timer);
        signal.removeEventListener('abort', done);
        this.#waiting.delete(done);
        resolve();
      };
      const timer = timers.set(done, pullMs);
      signal.addEventListener('abort', done);
      this.#waiting.add(done);
    });
    if (this.#waiting.size === 0) this.#watchIdle();
  }

  #wake(): void {
    for (const done of [...this.#waiting]) done();
  }

  /** Nobody is to pay for a voice that nobody hears. */
  #watchIdle(): void {
    const { timers } = this.needs;
    timers.clear(this.#idle);
    if (this.endReason !== undefined) return;
    this.#idle = timers.set(() => this.end('Realtime voice ended: the device stopped listening.'), idleMs);
  }
}
