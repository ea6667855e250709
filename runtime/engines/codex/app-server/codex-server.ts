import { stat } from 'node:fs/promises';
import { join, win32 } from 'node:path';
import { platform } from 'node:process';
import { errorText } from '../../../../common/errors.ts';
import { asObject, asText, type JsonObject } from '../../../../common/json.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import { type IdleStopper, stopWhenIdle } from '../../../../machine/processes/idle-stopper.ts';
import { pwsh7Dir } from '../../../../machine/processes/powershell.ts';
import type { ProcessLease } from '../../../../machine/processes/process-lease.ts';
import type { ProcessSupervisor } from '../../../../machine/processes/process-supervisor.ts';
import { loginFiles } from '../../../models/accounts/sign-ins/homes/home-places.ts';
import { childEnv } from '../../../ot/child-env.ts';
import type { Environment } from '../../../outside/addresses.ts';
import { cliEnv } from '../../cli/cli-env.ts';
import type { CliExecutable } from '../../cli/run-cli.ts';
import type { RpcNotification } from '../../cli/stdio-rpc.ts';
import { CodexConnection, CodexRpcError, methodNotFound } from './codex-connection.ts';
import { disabledFeatures } from './features.ts';

const overrides = [
  'check_for_update_on_startup=false',
  'suppress_unstable_features_warning=true',
  // Keeps a working folder's AGENTS.md out of the prompt.
  'project_doc_max_bytes=0',
  'notify=[]',
];

export interface CodexServerOptions {
  /** The account's id. */
  key: string;
  home?: string;
  executable: CliExecutable;
  supervisor: ProcessSupervisor;
  cwd: string;
  version: string;
  env: Environment;
  idleMs?: number;
  recycleGraceMs?: number;
  onLimits(params: JsonObject): void;
  /** Also hears the notifications of threads on which no turn runs. */
  onNotification?(notification: RpcNotification): void;
  /** A connection that served work has ended. */
  onExit(): void;
  log(message: string, fields: JsonObject): void;
}

export interface ThreadHandlers {
  onNotification(notification: RpcNotification): void;
  onServerRequest(method: string, params: JsonObject): Promise<unknown>;
}

interface Running {
  client: CodexConnection;
  lease: ProcessLease;
  ready: boolean;
  /** Started for a short read, after which it ends. */
  quiet: boolean;
  loginStamp: string;
  launchedWithoutPwsh: boolean;
}

/** What a running turn hears when its process has gone. */
export const closedNotification = 'ostrel/closed';

/** The `codex app-server` process of one account: started on demand, shared by its turns, stopped when idle. */
export class CodexServer {
  cliVersion?: string;

  readonly #threads = new Map<string, ThreadHandlers>();
  readonly #idle: IdleStopper;
  #executable: CliExecutable;
  #process?: Running;
  #starting?: Promise<Running>;
  /** A thread has one writer, so the next process waits until the last is gone. */
  #ending?: Promise<void>;
  #readers = 0;
  #restartDue = false;
  #recycling: unknown;

  constructor(private readonly options: CodexServerOptions) {
    this.#executable = options.executable;
    this.#idle = stopWhenIdle(options.idleMs, () => void this.dispose());
  }

  get current(): CodexConnection | undefined {
    return this.#process?.ready ? this.#process.client : undefined;
  }

  get running(): boolean {
    return this.current !== undefined;
  }

  async rpc(purpose: 'work' | 'reading' = 'work'): Promise<CodexConnection> {
    const old = this.#process;
    if (old && this.#isUnused(old) && (await this.#isOutdated(old)) && this.#isUnused(old)) this.#stop();
    const process = this.#process?.ready ? this.#process : await this.#startOnce();
    if (purpose === 'work' && process.quiet) {
      process.quiet = false;
      this.#idle.touch();
    }
    return process.client;
  }

  async reading<T>(job: (rpc: CodexConnection) => Promise<T>): Promise<T> {
    const client = await this.rpc('reading');
    this.#readers++;
    try {
      return await job(client);
    } finally {
      const process = this.#process;
      if (--this.#readers === 0 && process?.client === client && process.quiet) {
        this.#process = undefined;
        process.lease.child.stdin?.end();
        void process.lease.releaseAfter(10 * secondMs);
      }
    }
  }

  /** No restart and no idle time comes between the job's requests. */
  async working<T>(job: (rpc: CodexConnection) => Promise<T>): Promise<T> {
    const client = await this.rpc();
    const release = this.beginTurn();
    return job(client).finally(release);
  }

  useExecutable(executable: CliExecutable): void {
    if (executable.command !== this.#executable.command) this.#restartDue = true;
    this.#executable = executable;
  }

  /** Restarts at the next quiet moment, or after a grace even under running turns. */
  recycle(reason: string): void {
    const { key: account, log, recycleGraceMs = minuteMs } = this.options;
    if (!this.running || this.#recycling) return;
    this.#restartDue = true;
    log('codex app-server restarts', { account, reason });
    this.#recycling = unrefTimers.set(() => {
      log('codex app-server restarts during turns', { account, reason });
      this.#stop();
    }, recycleGraceMs);
  }

  register(threadId: string, handlers: ThreadHandlers): () => void {
    this.#threads.set(threadId, handlers);
    return () => void (this.#threads.get(threadId) === handlers && this.#threads.delete(threadId));
  }

  beginTurn(): () => void {
    this.#process?.lease.carriesTurn();
    return this.#idle.hold();
  }

  async dispose(): Promise<void> {
    this.#stop();
    await this.#ending;
  }

  #stop(): void {
    this.#idle.clear();
    this.#process?.client.close(new Error('codex server disposed'));
  }

  #isUnused(process: Running): boolean {
    return this.#process === process && !this.#idle.busy && this.#readers === 0 && !this.#starting;
  }

  async #isOutdated(process: Running): Promise<boolean> {
    if (this.#restartDue || (process.launchedWithoutPwsh && pwsh7Dir(this.options.env))) return true;
    return (await loginStamp(this.options.home)) !== process.loginStamp;
  }

  #startOnce(): Promise<Running> {
    this.#starting ??= this.#start().finally(() => (this.#starting = undefined));
    return this.#starting;
  }

  async #start(): Promise<Running> {
    const { key, home, supervisor, cwd, version } = this.options;
    await this.#ending;
    const stamp = await loginStamp(home);
    const env = appServerEnv(this.options.env, home, this.#executable, platform);
    const lease = supervisor.spawn({
      command: this.#executable.command,
      args: appServerArgs(this.#executable),
      owner: `codex:${key}`,
      kind: 'heavy',
      cwd,
      env,
      stdio: ['pipe', 'pipe', 'ignore'],
    });
    const client = new CodexConnection(lease.child);
    const launchedWithoutPwsh = platform === 'win32' && !pwsh7Dir(env);
    const process: Running = { client, lease, ready: false, quiet: true, loginStamp: stamp, launchedWithoutPwsh };
    this.#process = process;
    this.#restartDue = false;
    client.handler = (method, params) => this.#answer(method, params);
    client.onNotification((notification) => this.#dispatch(notification));
    client.onClose((error) => this.#closed(process, error));
    try {
      this.cliVersion = (await shakeHands(client, version)) ?? this.cliVersion;
    } catch (error) {
      client.close(new Error(errorText(error)));
      throw error;
    }
    process.ready = true;
    return process;
  }

  #closed(process: Running, { message }: Error): void {
    const released = process.lease.release();
    if (this.#process !== process) return;
    this.#process = undefined;
    this.#ending = released;
    this.#idle.clear();
    unrefTimers.clear(this.#recycling);
    this.#recycling = undefined;
    if (process.quiet) return;
    if (!message.includes('disposed')) {
      this.options.log('codex connection closed', { account: this.options.key, reason: message });
    }
    const threads = [...this.#threads.values()];
    this.#threads.clear();
    for (const thread of threads) thread.onNotification({ method: closedNotification, params: {} });
    this.options.onExit();
  }

  #dispatch(notification: RpcNotification): void {
    if (notification.method === 'account/rateLimits/updated') this.options.onLimits(notification.params);
    this.#threadOf(notification.params)?.onNotification(notification);
    this.options.onNotification?.(notification);
  }

  #answer(method: string, params: JsonObject): Promise<unknown> {
    const thread = this.#threadOf(params);
    if (!thread) throw new CodexRpcError(methodNotFound, 'No active Tamsel turn for this request.');
    return thread.onServerRequest(method, params);
  }

  #threadOf({ threadId, conversationId }: JsonObject): ThreadHandlers | undefined {
    return this.#threads.get(asText(threadId) || asText(conversationId));
  }
}

function appServerArgs({ prefixArgs }: CliExecutable): string[] {
  const settings = [...disabledFeatures.map((name) => `features.${name}=false`), ...overrides];
  return [...prefixArgs, 'app-server', '--listen', 'stdio://', ...settings.flatMap((entry) => ['-c', entry])];
}

function appServerEnv(
  base: Environment,
  home: string | undefined,
  { command }: CliExecutable,
  platform: NodeJS.Platform,
): Environment {
  const isExe = win32.basename(command).toLowerCase() === 'codex.exe';
  return childEnv(cliEnv(base, { CODEX_HOME: home }), platform, isExe ? command : undefined);
}

/** Changes with each sign-in. */
async function loginStamp(home: string | undefined): Promise<string> {
  const [file] = loginFiles('codex');
  const stats = home && file ? await stat(join(home, file)).catch(() => undefined) : undefined;
  return stats ? `${stats.mtimeMs}:${stats.size}` : '';
}

/** Gives the version of Codex, when it names one. */
async function shakeHands(client: CodexConnection, version: string): Promise<string | undefined> {
  const clientInfo = { name: 'ostrel', title: 'Tamsel', version };
  const answer = await client.request('initialize', { clientInfo, capabilities: { experimentalApi: true } }, 30_000);
  client.notify('initialized');
  return /\/(\d+\.\d+\.\d+[^\s()]*)/.exec(asText(asObject(answer).userAgent))?.[1];
}
