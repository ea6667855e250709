import { setTimeout as sleep } from 'node:timers/promises';
import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { errorText } from '../../../common/errors.ts';
import { pcTroubleBehind, pcTroubleText } from '../../../common/pc-trouble.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { longestTimerMs } from '../../../common/time/timers.ts';
import type { Log } from '../../../machine/log/log.ts';
import type { TelegramUpdate } from './api/read-update.ts';
import type { TelegramApi } from './api/telegram-api.ts';
import { maskBotToken, TelegramError } from './api/telegram-error.ts';

const pollSeconds = 50;
const shortestEmptyPollMs = secondMs;

export interface PollState {
  status: 'connecting' | 'connected' | 'error';
  error?: string;
  /** The poller has given up. */
  final?: boolean;
}

export interface PollerOptions {
  api: Pick<TelegramApi, 'getUpdates'>;
  token: string;
  /** The next update to ask for; absent for a bot that is new here, whose backlog is skipped. */
  offset?: number;
  clock: Clock;
  log: Log;
  sleep?: Pause;
  onUpdates(updates: TelegramUpdate[]): Promise<void>;
  /** Heard only once the updates before it were handled. */
  onOffset(offset: number): void;
  onState(state: PollState): void;
}

/** Reads one bot's updates in order, one request at a time: Telegram allows one reader for each bot. */
export class TelegramPoller {
  offset?: number;
  /** The last request was answered. Without it the next one does not wait, so that the state is soon true again. */
  #isReached = false;
  readonly #stop = new AbortController();
  #running?: Promise<void>;

  constructor(private readonly options: PollerOptions) {
    this.offset = options.offset;
  }

  start(): void {
    this.#running ??= this.#run();
  }

  stop(): void {
    this.#stop.abort();
  }

  /** Resolves when the loop has ended. */
  async done(): Promise<void> {
    await this.#running;
  }

  async #run(): Promise<void> {
    const { signal } = this.#stop;
    for (let failures = 0; !signal.aborted; ) {
      try {
        await (this.offset === undefined ? this.#skipBacklog() : this.#poll(this.offset));
        failures = 0;
      } catch (error) {
        if (signal.aborted || this.#isOver(error)) return;
        await this.#waitAfter(error, ++failures);
      }
    }
  }

  async #skipBacklog(): Promise<void> {
    const updates = await this.#read({ offset: -1, timeout: 0 });
    this.#moveOn(updates.length > 0 ? nextOffset(updates) : 0);
  }

  async #poll(offset: number): Promise<void> {
    const { clock, log, sleep = pause, onUpdates } = this.options;
    const askedAt = clock.now();
    const timeout = this.#isReached ? pollSeconds : 0;
    const updates = await this.#read({ offset: offset || undefined, timeout });
    if (updates.length === 0) {
      if (Math.abs(clock.now() - askedAt) < shortestEmptyPollMs) await sleep(shortestEmptyPollMs, this.#stop.signal);
      return;
    }
    try {
      await onUpdates(updates);
    } catch (error) {
      // Telegram keeps them until the next ones are asked for.
      if (pcTroubleBehind(error)) throw error;
      log.error('telegram updates could not be handled', { error: this.#masked(error) });
    }
    this.#stop.signal.throwIfAborted();
    this.#moveOn(nextOffset(updates));
  }

  async #read(request: { offset?: number; timeout: number }): Promise<TelegramUpdate[]> {
    const { api, token, onState } = this.options;
    const { signal } = this.#stop;
    const updates = await api.getUpdates(token, request, signal);
    signal.throwIfAborted();
    this.#isReached = true;
    onState({ status: 'connected' });
    return updates;
  }

  #moveOn(offset: number): void {
    this.offset = offset;
    this.options.onOffset(offset);
  }

  #isOver(error: unknown): boolean {
    if (!(error instanceof TelegramError) || error.kind !== 'unauthorized') return false;
    const { log, onState } = this.options;
    log.warn('telegram bridge stopped: token rejected', { detail: error.detail });
    onState({ status: 'error', error: `${error.message} Connect again with a new token.`, final: true });
    return true;
  }

  async #waitAfter(error: unknown, failures: number): Promise<void> {
    const { log, onState, sleep = pause } = this.options;
    this.#isReached = false;
    const known = error instanceof TelegramError ? error : undefined;
    const retryInMs = backoffDelay(failures, backoffTable.link, known?.retryAfterMs);
    const detail = known?.detail ?? this.#masked(error);
    log.warn('telegram poll failed', { kind: known?.kind ?? 'internal', detail, retryInMs });
    const trouble = pcTroubleBehind(error);
    const why = `${known?.message ?? 'Reading Telegram updates failed.'} Retrying.`;
    onState({ status: 'error', error: trouble ? pcTroubleText(trouble, 'new messages come in') : why });
    await sleep(retryInMs, this.#stop.signal);
  }

  #masked(error: unknown): string {
    return maskBotToken(errorText(error), this.options.token);
  }
}

function nextOffset(updates: TelegramUpdate[]): number {
  return Math.max(...updates.map(({ id }) => id)) + 1;
}

/** Ends early, and without a failure, when the signal fires. */
export type Pause = (ms: number, signal: AbortSignal) => Promise<void>;

export const pause: Pause = (ms, signal) =>
  sleep(Math.min(ms, longestTimerMs), undefined, { signal, ref: false }).catch(() => {});
