import { clamp } from '../../../common/clamp.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';

const idleMs = 5 * minuteMs;
const paidMs = 60 * minuteMs;
/** So long the person may listen to agents without a word. */
const listensMs = 30 * minuteMs;

interface WatchedVoice {
  /** Of one that is paid by use: when its call first had such a voice. */
  paidSince?: number;
  /** An agent is being heard: whoever has something long read to them says nothing. */
  isSpeaking(): boolean;
  /** Has the voice say this to the person. */
  say(text: string): void;
  /** Hangs up, with this note in the chat. */
  end(note: string): void;
}

/** Ends a call in which nobody speaks, and one on a paid voice after an hour. */
export class IdleHangUp {
  constructor(
    private readonly timers: Timers,
    private readonly now: () => number,
  ) {}

  /** `heard` whenever the person speaks, `stop` when the voice ends. */
  watch({ paidSince, isSpeaking, say, end }: WatchedVoice): { heard(): void; stop(): void } {
    const { timers } = this;
    let idle: unknown;
    let heardAt = 0;
    const inSilence = (ms: number, then: () => void) => {
      idle = timers.set(() => {
        const listens = isSpeaking() && Math.abs(this.now() - heardAt) < listensMs;
        // Whoever has listened for so long has as long to answer, and is not asked at the first breath.
        if (listens) inSilence(ms, then);
        else then();
      }, ms);
    };
    const heard = () => {
      timers.clear(idle);
      heardAt = this.now();
      inSilence(idleMs, () => {
        inSilence(minuteMs, () => finish('Nobody spoke for 6 minutes – the call ended.'));
        say('Still there? I hang up in a minute.');
      });
    };
    const stop = () => {
      timers.clear(idle);
      timers.clear(hour);
      isStopped = true;
    };
    const finish = (note: string) => {
      stop();
      end(note);
    };
    let isStopped = false;
    const hour =
      paidSince === undefined
        ? undefined
        : timers.set(
            () => finish('A call on a paid voice ends after 60 minutes – the call ended. Call again to go on.'),
            clamp(paidSince + paidMs - this.now(), 0, paidMs),
          );
    heard();
    return { heard: () => (isStopped ? undefined : heard()), stop };
  }
}
