import type { PulledVoice, RealtimeEvent } from '../../../common/methods/calls.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { HeldVoice } from '../voices/held-voice.ts';
import type { VoiceEvents } from '../voices/voice-engine.ts';

const eventsKept = 1500;
/** 200 ms, so that the bound on events is one on memory too. */
const soundBytes = 9600;
const eventsPulled = 100;
const pullMs = 25 * secondMs;
const idleMs = 60 * secondMs;
/** A device that talks sends a piece every few hundredths of a second, also while it is muted. */
const silentMs = 10 * secondMs;
/** A cough is over by then. Whoever speaks on is heard by the device first, which knows how much it has played. */
const coughMs = secondMs;

type Untold<Event> = Event extends unknown ? Omit<Event, 'seq'> : never;

interface SessionNeeds {
  timers: Timers;
  ended(reason: string): void;
}

/** A voice whose sound flows over this runtime, with what its device has not fetched of it yet. */
export class RealtimeSession {
  endReason?: string;
  /** Aborted once the session is over. */
  readonly over = new AbortController();
  #voice?: HeldVoice;
  #events: RealtimeEvent[] = [];
  #seq = 0;
  #speaks = false;
  /** Nobody is to hear the rest of the answer. */
  #isCut = false;
  #idle: unknown;
  #silence: unknown;
  #cough: unknown;
  readonly #waiting = new Set<() => void>();

  constructor(
    readonly id: string,
    readonly place: { chatId: string; callId: string; device: string },
    private readonly needs: SessionNeeds,
  ) {}

  readonly heard: Partial<VoiceEvents> = {
    speechStarted: () => {
      const { timers } = this.needs;
      timers.clear(this.#cough);
      if (this.#speaks) this.#cough = timers.set(() => this.interrupt(), coughMs);
    },
    speechStopped: () => this.needs.timers.clear(this.#cough),
    answerStarted: () => {
      this.#isCut = false;
    },
    answerDone: () => {
      if (this.#speaks) this.#push({ type: 'done' });
      this.#speaks = false;
    },
    error: (message) => this.#push({ type: 'error', message }),
    closed: (reason) => this.end(reason ?? 'Realtime voice ended.'),
  };

  get isOpen(): boolean {
    return this.#voice !== undefined;
  }

  opened(voice: HeldVoice): void {
    this.#voice = voice;
    this.#watchIdle();
    this.#heardFrom();
  }

  sendAudio(pcm: Uint8Array): void {
    this.#heardFrom();
    this.#voice?.sendAudio(pcm);
  }

  sound(pcm: Uint8Array): void {
    if (this.#isCut) return;
    if (!this.#speaks) this.#push({ type: 'speaking' });
    this.#speaks = true;
    for (let at = 0; at < pcm.length; at += soundBytes) {
      const data = Buffer.from(pcm.subarray(at, at + soundBytes)).toString('base64');
      this.#push({ type: 'audio', data });
    }
  }

  /** The device falls silent, and does not get what it has not fetched. */
  cut(): void {
    if (this.#isCut) return;
    this.#isCut = true;
    this.#speaks = false;
    this.#events = this.#events.filter(({ type }) => type !== 'audio');
    this.#push({ type: 'interrupted' });
  }

  /** Somebody speaks over the answer, if there is one. A device that plays it knows how much was heard. */
  interrupt(playedMs?: number): void {
    this.needs.timers.clear(this.#cough);
    if (playedMs === undefined && !this.#speaks) return;
    this.cut();
    this.#voice?.interrupt(playedMs);
  }

  /** What came after this event. Waits for something to come. */
  async pull(after: number, signal: AbortSignal): Promise<PulledVoice> {
    this.needs.timers.clear(this.#idle);
    this.#events = this.#events.filter(({ seq }) => seq > after);
    if (this.#events.length === 0 && this.endReason === undefined && !signal.aborted) await this.#news(signal);
    if (this.#waiting.size === 0) this.#watchIdle();
    const events = this.#events.filter(({ seq }) => seq > after).slice(0, eventsPulled);
    const closed = this.endReason !== undefined && { closed: this.endReason };
    return { events, next: events.at(-1)?.seq ?? Math.max(after, this.#seq), ...closed };
  }

  end(reason: string): void {
    if (this.endReason !== undefined) return;
    this.endReason = reason;
    for (const timer of [this.#idle, this.#silence, this.#cough]) this.needs.timers.clear(timer);
    this.over.abort();
    this.#voice?.close();
    this.#wake();
    this.needs.ended(reason);
  }

  #push(event: Untold<RealtimeEvent>): void {
    this.#events.push({ ...event, seq: ++this.#seq } as RealtimeEvent);
    if (this.#events.length > eventsKept) this.#events.shift();
    this.#wake();
  }

  async #news(signal: AbortSignal): Promise<void> {
    const { timers } = this.needs;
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
  }

  #wake(): void {
    for (const done of [...this.#waiting]) done();
  }

  /** Nobody is to pay for a voice that nobody hears. */
  #watchIdle(): void {
    this.#idle = this.#endAfter(this.#idle, idleMs, 'Realtime voice ended: the device stopped listening.');
  }

  /** A device whose link is lost or whose lid is closed sends nothing more, while its connection looks alive. */
  #heardFrom(): void {
    this.#silence = this.#endAfter(this.#silence, silentMs, 'Realtime voice ended: nothing came from the microphone.');
  }

  #endAfter(before: unknown, ms: number, reason: string): unknown {
    const { timers } = this.needs;
    timers.clear(before);
    return this.endReason === undefined ? timers.set(() => this.end(reason), ms) : undefined;
  }
}
