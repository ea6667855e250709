import type { ChildProcess } from 'node:child_process';
import {
  type HandsArgs,
  type HandsGuard,
  type HandsOp,
  type HandsRefusal,
  type HandsResults,
  handsProtocol,
  isInputOp,
} from '../../../common/desktop/hands.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { asNumber, isPlainObject, type JsonObject, tryParseJson } from '../../../common/json.ts';
import { PendingCalls } from '../../../common/pending-calls.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { LineSplitter } from '../../../common/text/line-splitter.ts';
import { type Clock, systemClock } from '../../../common/time/clock.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import type { Log, LogFields } from '../../../machine/log/log.ts';
import { LazyService } from '../../../machine/processes/lazy-service.ts';
import type { LeaseOptions } from '../../../machine/processes/process-lease.ts';
import type { ProcessSupervisor } from '../../../machine/processes/process-supervisor.ts';
import type { HelperCallOptions, HelperClient } from './helper-client.ts';
import { goneError, protectedDesktopError, refusalError } from './helper-errors.ts';
import { resultReaders } from './helper-results.ts';

const maxLineChars = 32 * mebibyte;
const maxComplaintChars = 2000;
const maxFailedStarts = 3;
/** The refusal after so many promises a way on in a minute. */
const failedStartsMs = minuteMs;

const usualMs = 15 * secondMs;
const longer: Partial<Record<HandsOp, number>> = {
  screenshot: 30 * secondMs,
  ocr: 60 * secondMs,
  tree: 30 * secondMs,
  find: 30 * secondMs,
  act: 30 * secondMs,
};

export interface HelperProgram extends Pick<LeaseOptions, 'command' | 'args' | 'env'> {
  startTimeoutMs: number;
  /** What is said when it ends at once, is not ready in time, or failed several times. */
  startFailure: { exit: string; timeout: string; repeated: string };
}

/** The helper where it runs: a child process, or the end of a pipe. */
export interface HelperChild {
  child: Pick<ChildProcess, 'stdin' | 'stdout' | 'stderr'>;
  exited: Promise<number | undefined>;
  release(): Promise<void>;
}

interface HelperProcessOptions {
  supervisor: Pick<ProcessSupervisor, 'spawn'>;
  log: Log;
  program: HelperProgram;
  /** Takes the place of a child process of this runtime, for a program that must run with other rights. */
  spawn?(options: LeaseOptions): HelperChild;
  /** Asked before each request. */
  mayAsk?(): boolean;
  /** What no input may reach, read anew for each request. */
  guard?(): HandsGuard;
  idleMs?: number;
  deadline?: typeof deadlineOf;
  clock?: Clock;
}

interface Sent {
  op: HandsOp;
  at: number;
  lease: HelperChild;
}

/** The program that sees and operates the screen. It starts with the first call, and anew after it failed. */
export class HelperProcess implements HelperClient {
  readonly #service: LazyService<HelperChild>;
  readonly #calls: PendingCalls<Sent>;
  readonly #clock: Clock;
  /** Started last, maybe not ready yet. */
  #lease?: HelperChild;
  #ready?: HelperChild;
  #failedStarts: number[] = [];

  constructor(private readonly options: HelperProcessOptions) {
    const { clock = systemClock, idleMs = 5 * minuteMs } = options;
    this.#clock = clock;
    this.#service = new LazyService({
      start: () => this.#start(),
      stop: async (lease) => {
        options.log.debug('computer helper stopping');
        this.#ready = undefined;
        await lease.release();
      },
      idleMs,
      busy: () => this.#calls.size > 0,
    });
    this.#calls = new PendingCalls({
      timers: unrefTimers,
      timeout: ({ op }) =>
        new OstrelError(
          'timeout',
          `The computer did not answer "${op}" in time. The helper was restarted; re-observe before trying again.`,
        ),
      expired: (_, { op, lease }, deadline) => this.#restart(lease, op, { reason: 'timeout', op, deadline }),
    });
  }

  async call<Op extends HandsOp>(
    op: Op,
    args: HandsArgs[Op],
    { signal, inputMs = 0 }: HelperCallOptions = {},
  ): Promise<HandsResults[Op]> {
    signal?.throwIfAborted();
    const lease = await this.#service.get();
    if (this.#ready !== lease) {
      this.#service.ended(lease);
      throw goneError('stopped');
    }
    const { mayAsk, guard, deadline = deadlineOf } = this.options;
    if (mayAsk && !mayAsk()) throw protectedDesktopError();
    const limits = guard?.();
    const sent: Sent = { op, at: this.#clock.now(), lease };
    const result = await this.#calls.call((id) => write(lease, { id, op, args, guard: limits }), {
      meta: sent,
      deadline: deadline(op, inputMs),
      signal,
      stopped: (_, __, started) => {
        // Else the gesture would be played to its end.
        if (started && isInputOp(op)) void this.#letGo();
        return new OstrelError('cancelled', 'Stopped.');
      },
    });
    return resultReaders[op](result);
  }

  running(): boolean {
    return this.#ready !== undefined;
  }

  async dispose(): Promise<void> {
    this.#ready = undefined;
    this.#calls.close(new OstrelError('cancelled', 'The computer-use helper was stopped.'));
    await this.#lease?.release();
    await this.#service.stop();
  }

  async #start(): Promise<HelperChild> {
    const { program, log, supervisor, spawn = (options) => supervisor.spawn(options) } = this.options;
    const { startTimeoutMs, startFailure, ...start } = program;
    const now = this.#clock.now();
    this.#failedStarts = this.#failedStarts.filter((at) => Math.abs(now - at) < failedStartsMs);
    if (this.#failedStarts.length >= maxFailedStarts) {
      throw new OstrelError('unavailable', startFailure.repeated, { retryAfterMs: failedStartsMs });
    }
    const lease = await spawn({ ...start, owner: 'computer:helper', kind: 'light' });
    this.#lease = lease;
    let complaints = '';
    lease.child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      complaints = (complaints + text).slice(-maxComplaintChars);
    });
    let timer: unknown;
    const outcome = await Promise.race([
      new Promise<'ready'>((resolve) => this.#listen(lease, () => resolve('ready'))),
      lease.exited.then(() => 'exit' as const),
      new Promise<'timeout'>((resolve) => {
        timer = unrefTimers.set(() => resolve('timeout'), startTimeoutMs);
      }),
    ]);
    unrefTimers.clear(timer);
    if (outcome !== 'ready') {
      this.#failedStarts.push(this.#clock.now());
      log.warn('computer helper did not start', { outcome, said: complaints.slice(-500) });
      void lease.release();
      throw new OstrelError('unavailable', startFailure[outcome]);
    }
    this.#ready = lease;
    void lease.exited.then(() => this.#ended(lease));
    return lease;
  }

  #listen(lease: HelperChild, ready: () => void): void {
    const lines = new LineSplitter();
    lease.child.stdout?.setEncoding('utf8').on('data', (text: string) => {
      const whole = lines.take(text);
      if (lines.unfinished.length > maxLineChars) lines.unfinished = '';
      for (const line of whole) if (line.trim()) this.#receive(parseHelperLine(line), ready);
    });
  }

  #receive(line: HelperLine, ready: () => void): void {
    const { log } = this.options;
    if (line.kind === 'noise') {
      log.debug('computer helper output', { text: line.text.slice(0, 200) });
    } else if (line.kind === 'ready') {
      if (line.protocol !== handsProtocol) {
        log.warn('computer helper protocol mismatch', { expected: handsProtocol, got: line.protocol });
      }
      if (!line.dpiAware) log.warn('computer helper is not DPI aware; coordinates may be scaled');
      ready();
    } else {
      this.#service.touch();
      if (line.kind === 'answer') this.#calls.answer(line.id, line.result);
      else this.#calls.refuse(line.id, refusalError(line));
    }
  }

  #restart(lease: HelperChild, late: HandsOp, info: LogFields): void {
    if (lease !== this.#ready) return;
    const waiting = this.#calls.waiting().map(({ meta: { op, at } }) => ({ op, ageMs: this.#clock.now() - at }));
    this.options.log.warn('restarting computer helper', { ...info, waiting });
    void lease.release();
    this.#forget(lease, goneError('was restarted'), isInputOp(late));
  }

  #ended(lease: HelperChild): void {
    if (lease === this.#ready) this.#forget(lease, goneError('stopped'));
  }

  /** A process that ended in the midst of an input leaves buttons and keys down, until another one lets go of them. */
  #forget(lease: HelperChild, error: OstrelError, hadInput = false): void {
    const mayHold = hadInput || this.#calls.waiting().some(({ meta }) => isInputOp(meta.op));
    this.#ready = undefined;
    this.#service.ended(lease);
    this.#calls.close(error);
    if (mayHold) void lease.exited.then(() => this.#letGo());
  }

  async #letGo(): Promise<void> {
    await this.call('release', {}).catch((error) => {
      this.options.log.warn('computer helper could not let go', { error: errorText(error) });
    });
  }
}

function write({ child }: HelperChild, request: object): void {
  if (!child.stdin?.writable) throw new OstrelError('unavailable', 'The computer-use helper is not reachable.');
  child.stdin.write(`${JSON.stringify(request)}\n`);
}

/** A busy PC plays an input more slowly than planned. */
function deadlineOf(op: HandsOp, inputMs: number): number {
  return (longer[op] ?? usualMs) + 2 * inputMs;
}

type HelperLine =
  | { kind: 'ready'; protocol: number; pid: number; dpiAware: boolean }
  | { kind: 'answer'; id: number; result: unknown }
  | ({ kind: 'refusal'; id: number } & HandsRefusal)
  | { kind: 'noise'; text: string };

function parseHelperLine(text: string): HelperLine {
  const value = tryParseJson(text);
  if (!isPlainObject(value)) return { kind: 'noise', text };
  const { id, ready, protocol, pid, dpiAware } = value;
  if (ready === true) {
    return { kind: 'ready', protocol: asNumber(protocol) ?? 0, pid: asNumber(pid) ?? 0, dpiAware: dpiAware === true };
  }
  if (!Number.isInteger(id)) return { kind: 'noise', text };
  if (value.ok === true) return { kind: 'answer', id: Number(id), result: value.result };
  return { kind: 'refusal', id: Number(id), ...readRefusal(isPlainObject(value.error) ? value.error : {}) };
}

function readRefusal({ code, message, wheel }: JsonObject): HandsRefusal {
  const { turned, planned } = isPlainObject(wheel) ? wheel : {};
  const isCounted = Number.isInteger(turned) && Number.isInteger(planned);
  return {
    code: typeof code === 'string' ? code : 'internal',
    message: typeof message === 'string' && message ? message : 'The computer-use helper failed.',
    ...(isCounted && { wheel: { turned: Number(turned), planned: Number(planned) } }),
  };
}
