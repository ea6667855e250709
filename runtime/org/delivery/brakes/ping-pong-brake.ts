import { minuteMs } from '../../../../common/time/durations.ts';

export type PauseReason = 'rate' | 'ping_pong';
type BrakeVerdict = 'ok' | 'paused' | PauseReason;

export interface BrakeLimits {
  perMinute: number;
  /** Lines in a row between the same two authors. */
  pingPongTurns: number;
  /** Changes of author among any number of them. */
  discussionTurns: number;
}

interface ChatState {
  /** Arrivals within the last minute. */
  times: number[];
  /** The recent authors, oldest first. */
  run: string[];
  switches: number;
  paused?: PauseReason;
  loop?: string[];
  /** Nothing has come of the exchange since the lead let it go on. */
  isLifted?: boolean;
}

/** Stops agents that answer each other without work in between, or too fast. Only the first stopped line names the reason. */
export class PingPongBrake {
  readonly #chats = new Map<string, ChatState>();

  constructor(private readonly limits: BrakeLimits) {}

  agentMessage(chatId: string, authorId: string, at: number, progress: boolean): BrakeVerdict {
    const tooFast = this.count(chatId, authorId, at, progress);
    const state = this.#stateOf(chatId);
    if (state.paused) return 'paused';
    if (tooFast) state.paused = 'rate';
    else {
      state.loop = this.#loopIn(state);
      if (state.loop) state.paused = 'ping_pong';
    }
    return state.paused ?? 'ok';
  }

  /**
   * Says whether lines come too fast, and stops none. `progress`: work stands behind this line, so it is no turn of the
   * exchange.
   */
  count(chatId: string, authorId: string, at: number, progress: boolean): boolean {
    const { perMinute, pingPongTurns } = this.limits;
    const state = this.#stateOf(chatId);
    // One more than the limit is all it takes to know that it is passed.
    state.times = [...state.times.filter((time) => at - time <= minuteMs), at].slice(-perMinute - 1);
    const tooFast = state.times.length > perMinute;
    if (!tooFast && state.paused === 'rate') state.paused = undefined;
    if (!progress) {
      if (state.run.length > 0 && state.run.at(-1) !== authorId) state.switches++;
      state.run = [...state.run, authorId].slice(-2 * pingPongTurns);
    }

    if (progress && !tooFast) forgetExchange(state);
    return tooFast;
  }

  pause(chatId: string, reason: PauseReason): void {
    this.#stateOf(chatId).paused = reason;
  }

  /** Whether the lead's next line lets the exchange go on. */
  awaitsLead(chatId: string): boolean {
    const state = this.#chats.get(chatId);
    return state?.paused === 'ping_pong' && !state.isLifted;
  }

  lift(chatId: string): void {
    const state = this.#stateOf(chatId);
    forgetExchange(state);
    state.isLifted = true;
  }

  reset(chatId: string): void {
    const state = this.#chats.get(chatId);
    if (!state) return;
    if (state.paused === 'rate' || state.times.length > this.limits.perMinute) state.times = [];
    forgetExchange(state);
  }

  /** The authors caught in the exchange. */
  pair(chatId: string): string[] {
    const state = this.#chats.get(chatId);
    return state?.loop ?? [...new Set(state?.run.slice(-2))];
  }

  #stateOf(chatId: string): ChatState {
    const state = this.#chats.get(chatId) ?? { times: [], run: [], switches: 0 };
    this.#chats.set(chatId, state);
    return state;
  }

  #loopIn({ run, switches }: ChatState): string[] | undefined {
    const { pingPongTurns, discussionTurns } = this.limits;
    if (isPingPong(run, pingPongTurns)) return [...new Set(run.slice(-pingPongTurns))];
    return switches >= discussionTurns ? [...new Set(run)] : undefined;
  }
}

function forgetExchange(state: ChatState): void {
  Object.assign(state, { run: [], switches: 0, loop: undefined, paused: undefined, isLifted: undefined });
}

function isPingPong(authors: readonly string[], turns: number): boolean {
  const last = authors.slice(-turns);
  return last.length === turns && new Set(last).size === 2 && last.every((author, at) => author !== last[at - 1]);
}
