import type { JsonObject } from '../../../../common/json.ts';
import type { TokenUsage } from '../../../../common/models/model-call-error.ts';
import { SerialQueue } from '../../../../common/serial-queue.ts';
import type { Clock } from '../../../../common/time/clock.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import { stopWhenIdle } from '../../../../machine/processes/idle-stopper.ts';
import type { ProcessLease } from '../../../../machine/processes/process-lease.ts';
import { type EngineEvent, emitEvent } from '../../contract/engine-event.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import { type ClaudeOptions, graceMs } from '../claude-cli.ts';
import { interruptWaitMs, type Launch, readOutput, spawnClaude } from '../claude-process.ts';
import { interruptRequest, userLine, writeLine } from '../input-lines.ts';
import { ClaudeStreamParser } from '../stream/stream-parser.ts';

const roomLimit = 4;
const idleMs = 10 * minuteMs;

/** The kept processes, by the ref of their session. */
export class KeptProcesses {
  readonly #processes = new Map<string, KeptProcess>();

  constructor(private readonly options: Pick<ClaudeOptions, 'supervisor' | 'clock'>) {}

  get(ref: string): KeptProcess | undefined {
    const kept = this.#processes.get(ref);
    return kept?.dead ? undefined : kept;
  }

  start(ref: string, accountId: string, launch: Launch, read: () => void): void {
    const { supervisor, clock } = this.options;
    this.#makeRoom();
    const lease = spawnClaude(supervisor, `claude:kept:${ref}`, launch);
    this.#processes.set(ref, new KeptProcess(accountId, lease, clock, read));
  }

  closeAll(accountId?: string): void {
    for (const kept of this.#live()) if (kept.accountId === (accountId ?? kept.accountId)) kept.close();
  }

  closeIdle(ms = minuteMs): number {
    const idle = this.#live().filter(({ busy, usedAt }) => !busy && Math.abs(this.options.clock.now() - usedAt) >= ms);
    for (const kept of idle) kept.close();
    return idle.length;
  }

  /** While all are busy, there may be more than the limit. */
  #makeRoom(): void {
    const live = this.#live();
    const idle = live.filter(({ busy }) => !busy).sort((a, b) => a.usedAt - b.usedAt);
    for (const kept of idle.slice(0, Math.max(0, live.length - roomLimit + 1))) kept.close();
  }

  #live(): KeptProcess[] {
    for (const [ref, { dead }] of this.#processes) if (dead) this.#processes.delete(ref);
    return [...this.#processes.values()];
  }
}

interface Said {
  parser: ClaudeStreamParser;
  /** No result line came. */
  broken: boolean;
}

/** A process that answers one short turn after the other. Its session lives only as long as it does. */
class KeptProcess {
  usedAt: number;
  dead = false;
  readonly #idle = stopWhenIdle(idleMs, () => this.close());
  readonly #queue = new SerialQueue();
  #line?: { parser: ClaudeStreamParser; settle(): void };
  #costUsd = 0;

  /** `read` is called once the process needs its files no more, and may be called again. */
  constructor(
    readonly accountId: string,
    private readonly lease: ProcessLease,
    private readonly clock: Clock,
    private readonly read: () => void,
  ) {
    this.usedAt = clock.now();
    this.#idle.touch();
    const onLine = (line: JsonObject) => {
      this.#line?.parser.push(line);
      if (line.type === 'result') this.#line?.settle();
    };
    void readOutput(lease, onLine).then(() => this.close());
  }

  get busy(): boolean {
    return this.#idle.busy;
  }

  say(content: JsonObject[], request: EngineRequest): Promise<Said> {
    const release = this.#idle.hold();
    return this.#queue
      .run(() => this.#turn(content, request))
      .finally(() => {
        release();
        if (this.dead) this.#idle.clear();
      });
  }

  close(): void {
    this.dead = true;
    this.#idle.clear();
    this.lease.child.stdin?.end();
    void this.lease.releaseAfter(graceMs);
    this.#line?.settle();
    this.read();
  }

  async #turn(content: JsonObject[], request: EngineRequest): Promise<Said> {
    const { signal } = request;
    const parser = new ClaudeStreamParser((event) => emitEvent(request, this.#withOwnCost(event)), this.clock);
    if (this.dead || signal.aborted) return { parser, broken: this.dead };
    request.beforeDispatch?.();
    this.usedAt = this.clock.now();
    let timer: unknown;
    const interrupt = () => {
      writeLine(this.lease, interruptRequest);
      timer = unrefTimers.set(() => this.close(), interruptWaitMs);
    };
    signal.addEventListener('abort', interrupt);
    await new Promise<void>((settle) => {
      this.#line = { parser, settle };
      writeLine(this.lease, userLine(content));
    });
    signal.removeEventListener('abort', interrupt);
    unrefTimers.clear(timer);
    this.#line = undefined;
    this.read();

    const { state } = parser;
    const total = state.usage?.costUsd;
    state.usage &&= this.#withOwnCost(state.usage);
    this.#costUsd = total ?? this.#costUsd;
    return { parser, broken: !state.done };
  }

  /** Claude Code reports the cost of the whole session, and a helper call books what it is given. */
  #withOwnCost<T extends EngineEvent | TokenUsage>(counted: T): T {
    const total = 'costUsd' in counted ? counted.costUsd : undefined;
    return total === undefined ? counted : { ...counted, costUsd: Math.max(0, total - this.#costUsd) };
  }
}
