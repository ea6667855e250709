import type { AppToken } from '../../common/app-token.ts';
import { backoffDelay, backoffTable } from '../../common/backoff.ts';
import type { RuntimeStatus } from '../../common/desktop/desktop-api.ts';
import type { Port } from '../../common/desktop/port.ts';
import {
  type DesktopFacts,
  type HostRequest,
  type HostResult,
  type LastingMessage,
  type PortClient,
  parseRuntimeMessage,
  portProtocol,
  type ShutdownReason,
  type SideMessage,
  type ToRuntime,
} from '../../common/desktop/port-messages.ts';
import { portPair } from '../../common/desktop/port-pair.ts';
import { errorData } from '../../common/error-data.ts';
import { errorText } from '../../common/errors.ts';
import { asNumber, type JsonObject } from '../../common/json.ts';
import { type Clock, systemClock } from '../../common/time/clock.ts';
import { minuteMs } from '../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../common/time/timers.ts';
import type { RuntimeChild, Shell } from '../platform/shell.ts';
import type { DesktopLog } from './log/desktop-log.ts';

interface RuntimeHostOptions {
  startRuntime: Shell['startRuntime'];
  /** The built runtime's entry for the desktop. */
  module: string;
  env: NodeJS.ProcessEnv;
  launchToken: AppToken;
  personToken?: AppToken;
  app: DesktopFacts;
  operations: { handle(request: HostRequest): Promise<unknown>; offers(): string[] };
  onStatus(status: RuntimeStatus): void;
  log: Pick<DesktopLog, 'line' | 'append'>;
  bootMs?: number;
  /** For a start that restores or upgrades a company. */
  longBootMs?: number;
  stopMs?: number;
  clock?: Clock;
  timers?: Timers;
}

const maxLongerBoots = 2;
/** A runtime that ran so long did not crash at its start. */
const steadyMs = minuteMs;
/** For these the system may ask the person for a password. */
const keyringOperations = ['storage.ready', 'encrypt', 'decrypt'];

/** Keeps the company's runtime running, as a child of this process. What a former child still says is not heard. */
export class RuntimeHost {
  readonly #bootMs: number;
  readonly #timers: Timers;
  readonly #clock: Clock;
  #child?: RuntimeChild;
  #up = false;
  #stopping = false;
  #startedAt = 0;
  #crashes = 0;
  #bootMisses = 0;
  #boot?: BootLimit;
  /** Lets the time for the start run again. */
  #endWait?: () => void;
  #restartTimer?: unknown;
  #queue: { message: ToRuntime; port?: Port }[] = [];
  readonly #lasting = new Map<string, LastingMessage>();
  #exitWaiters: (() => void)[] = [];
  #restartWanted = false;
  #restarting?: Promise<void>;

  constructor(private readonly options: RuntimeHostOptions) {
    const { bootMs = 90_000, timers = unrefTimers, clock = systemClock } = options;
    this.#bootMs = bootMs;
    this.#timers = timers;
    this.#clock = clock;
  }

  /** It takes clients, and is not told to end. */
  get isUp(): boolean {
    return this.#up && !this.#stopping;
  }

  start(): void {
    if (this.#child) return;
    this.#stopping = false;
    this.#crashes = 0;
    this.#timers.clear(this.#restartTimer);
    this.#spawn();
  }

  /** Our end of a new port. What is posted before the runtime is up waits for it. Nothing when no runtime is coming up. */
  connect(client: PortClient): Port | undefined {
    if (!this.#child || this.#stopping) return undefined;
    const [ours, theirs] = portPair();
    this.#post({ type: 'connect', client }, theirs);
    return ours;
  }

  send(message: LastingMessage): void {
    const key = lastingKey(message);
    if (key) this.#lasting.set(key, message);
    if (this.#child && !this.#stopping) this.#post(message);
  }

  /** Lost unless the runtime is up. */
  tell(message: SideMessage): void {
    if (this.#up && this.#child && !this.#stopping) say(this.#child, message);
  }

  async stop(reason: ShutdownReason = 'quit'): Promise<void> {
    this.#restartWanted = false;
    await this.#drain(reason);
  }

  restart(): Promise<void> {
    this.#restartWanted = true;
    this.#restarting ??= this.#restart().finally(() => (this.#restarting = undefined));
    return this.#restarting;
  }

  async #restart(): Promise<void> {
    if (this.#child) await this.#drain('quit');
    if (!this.#restartWanted) return;
    this.#restartWanted = false;
    this.start();
  }

  #spawn(): void {
    const { options } = this;
    const { module, env, launchToken: token, personToken, app, operations, log } = options;
    this.#up = false;
    this.#startedAt = this.#clock.now();
    options.onStatus({ state: 'starting' });
    let child: RuntimeChild;
    try {
      child = options.startRuntime({ module, env, onOutput: (text) => log.append(text) });
    } catch (error) {
      log.line(`runtime fork failed: ${errorText(error)}`);
      this.#scheduleRestart();
      return;
    }
    this.#child = child;
    child.onMessage((message) => {
      if (child === this.#child) this.#receive(child, message);
    });
    child.onExit((code) => {
      if (child === this.#child) this.#exited(code);
    });
    const offers = operations.offers();
    say(child, { type: 'init', token, ...(personToken && { personToken }), protocol: portProtocol, app, offers });
    this.#boot = new BootLimit(this.#timers, this.#bootMs * (1 + Math.min(this.#bootMisses, maxLongerBoots)), () => {
      this.#bootMisses++;
      log.line('runtime did not become ready in time; restarting');
      child.kill();
    });
  }

  #receive(child: RuntimeChild, said: unknown): void {
    const message = parseRuntimeMessage(said);
    if (message?.type === 'host') void this.#answer(child, message);
    else if (message?.token === this.options.launchToken && message.protocol === portProtocol)
      this.#ready(child, message.repair);
    else if (message) {
      this.options.log.line('runtime handshake failed (token or protocol mismatch)');
      child.kill();
    }
  }

  #ready(child: RuntimeChild, repair = false): void {
    this.#endBoot();
    this.#bootMisses = 0;
    this.#up = true;
    const queue = this.#queue;
    this.#queue = [];
    for (const message of this.#lasting.values()) say(child, message);
    for (const { message, port } of queue) say(child, message, port);
    this.options.onStatus({ state: 'up', ...(repair && { repair }) });
  }

  async #answer(child: RuntimeChild, request: HostRequest): Promise<void> {
    const { id, op, args } = request;
    const reply = (answer: { ok: true; result: unknown } | { ok: false; error: ReturnType<typeof errorData> }) => {
      // Fails for a result that cannot be sent, and then the failure is the answer.
      if (child === this.#child) child.post({ type: 'host-result', id, ...answer } satisfies HostResult);
    };
    if (['runtime.restart', 'runtime.booting', 'runtime.waiting'].includes(op)) {
      reply({ ok: true, result: { ok: true } });
      if (op === 'runtime.restart') this.#restartAsked();
      else if (op === 'runtime.booting') this.#bootLonger(child);
      else this.#waitForCompany(args);
      return;
    }
    const release = keyringOperations.includes(op) ? this.#boot?.hold() : undefined;
    if (op === 'storage.ready') this.#waits({ waitsFor: 'keyring' });
    try {
      reply({ ok: true, result: await this.options.operations.handle(request) });
    } catch (error) {
      const data = errorData(error);
      if (data.code === 'internal') this.options.log.line(`host operation ${op} failed: ${errorText(error)}`);
      reply({ ok: false, error: data });
    } finally {
      release?.();
      if (op === 'storage.ready' && child === this.#child) this.#waits();
    }
  }

  /** So that the page can say why nothing happens. */
  #waits(why?: Omit<Extract<RuntimeStatus, { state: 'starting' }>, 'state'>): void {
    if (this.#boot && !this.#stopping) this.options.onStatus({ state: 'starting', ...why });
  }

  /** Until the runtime says that it has the company. */
  #waitForCompany({ waits, holder }: JsonObject): void {
    this.#endWait?.();
    this.#endWait = waits === true ? this.#boot?.hold() : undefined;
    this.#waits(waits === true ? { waitsFor: 'company', holder: asNumber(holder) } : {});
    if (waits !== true) return;
    this.options.log.line(`this company already runs as process ${holder ?? '?'}: waiting for its end`);
  }

  #restartAsked(): void {
    const { log } = this.options;
    if (this.#stopping) return;
    log.line('runtime asked for a restart');
    this.restart().catch((error) => log.line(`runtime restart failed: ${errorText(error)}`));
  }

  #bootLonger(child: RuntimeChild): void {
    const { longBootMs = 20 * minuteMs, log } = this.options;
    this.#boot?.replace(longBootMs, () => {
      log.line('runtime did not finish applying the restore in time; restarting');
      child.kill();
    });
  }

  #endBoot(): void {
    this.#boot?.end();
    this.#boot = undefined;
    this.#endWait = undefined;
  }

  #exited(code: number | null): void {
    this.#child = undefined;
    this.#up = false;
    for (const { port } of this.#queue.splice(0)) port?.close();
    this.#endBoot();
    for (const release of this.#exitWaiters.splice(0)) release();
    if (this.#stopping) {
      this.options.onStatus(this.#restartWanted ? { state: 'restarting', inMs: 0 } : { state: 'stopped' });
      return;
    }
    this.options.log.line(`runtime exited with code ${code}`);
    this.#scheduleRestart();
  }

  #scheduleRestart(): void {
    if (this.#clock.now() - this.#startedAt >= steadyMs) this.#crashes = 0;
    this.#crashes++;
    const inMs = backoffDelay(this.#crashes, backoffTable.link);
    this.options.onStatus({ state: 'restarting', inMs });
    this.#restartTimer = this.#timers.set(() => {
      if (!this.#stopping && !this.#child) this.#spawn();
    }, inMs);
  }

  async #drain(reason: ShutdownReason): Promise<void> {
    this.#stopping = true;
    this.#timers.clear(this.#restartTimer);
    const child = this.#child;
    if (!child) {
      this.options.onStatus({ state: 'stopped' });
      return;
    }
    const ended = new Promise<void>((resolve) => this.#exitWaiters.push(resolve));
    say(child, { type: 'shutdown', reason });
    const timer = this.#timers.set(() => child.kill(), this.options.stopMs ?? 8_000);
    await ended;
    this.#timers.clear(timer);
  }

  #post(message: ToRuntime, port?: Port): void {
    if (this.#up && this.#child) say(this.#child, message, port);
    else this.#queue.push({ message, port });
  }
}

function say(child: RuntimeChild, message: ToRuntime, port?: Port): void {
  try {
    child.post(message, port);
  } catch {
    // The child has ended, or is about to: its exit says so.
  }
}

function lastingKey(message: LastingMessage): string | undefined {
  if (message.type === 'event') return message.event;
  return message.event === 'ac' || message.event === 'battery' ? 'power-source' : undefined;
}

/** Ends a start that takes too long. While the start waits for a person, its time stands still, and then begins anew. */
class BootLimit {
  #timer?: unknown;
  #holds = 0;
  #ended = false;

  constructor(
    private readonly timers: Timers,
    private ms: number,
    private missed: () => void,
  ) {
    this.#run();
  }

  replace(ms: number, missed: () => void): void {
    this.ms = ms;
    this.missed = missed;
    this.#run();
  }

  /** Gives the release, which is called once. */
  hold(): () => void {
    this.#holds++;
    this.#run();
    return () => {
      this.#holds--;
      this.#run();
    };
  }

  end(): void {
    this.#ended = true;
    this.#run();
  }

  #run(): void {
    this.timers.clear(this.#timer);
    if (!this.#ended && this.#holds === 0) this.#timer = this.timers.set(this.missed, this.ms);
  }
}
