import { attempt } from '../../../../common/attempt.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asObject, asText, isPlainObject } from '../../../../common/json.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import type { IdleStopper } from '../../../../machine/processes/idle-stopper.ts';
import { stopWhenIdle } from '../../../../machine/processes/idle-stopper.ts';
import type { ProcessLease } from '../../../../machine/processes/process-lease.ts';
import type { Environment } from '../../../outside/addresses.ts';
import type { Services } from '../../../services.ts';
import { engineCwdDir } from '../../../storage/data-paths.ts';
import { cliEnv, pastTheProxy } from '../../cli/cli-env.ts';
import type { AcpLaunch } from '../launch/acp-launcher.ts';
import type { AcpAgentInfo } from './acp-connection.ts';
import { AcpConnection, acpClosed, acpHandshake } from './acp-connection.ts';
import { AcpRpcError, acpCodes } from './acp-errors.ts';
import type { AcpSessionConfig } from './session-config.ts';
import { readAcpConfig } from './session-config.ts';

interface TurnHandlers {
  update(update: JsonObject): void;
  permission(params: JsonObject): Promise<JsonObject>;
}

export interface AcpSession {
  id: string;
  /** Where the agent's own tools start. */
  cwd: string;
  config: AcpSessionConfig;
  /** Its route through its lasting MCP address. */
  proxyKey?: string;
  turn?: TurnHandlers;
}

interface StartOptions {
  key: string;
  launch: AcpLaunch;
  env: Environment;
  /** Ends the agent, also while it starts. */
  signal: AbortSignal;
  /** Started for a sign-in that the person asked for, which may take this long before the agent answers at all. */
  signInMs?: number;
  idleMs?: number;
  onExit?(agent: AcpAgent): void;
}

export const cancelledOutcome = { outcome: { outcome: 'cancelled' } };

/** One running agent process with its sessions. Once closed it never opens again. */
export class AcpAgent {
  readonly sessions = new Map<string, AcpSession>();
  readonly launch: AcpLaunch;
  /** From a silent sign-in. */
  email?: string;
  #offered?: AcpSessionConfig;
  readonly #idle: IdleStopper;

  private constructor(
    private readonly lease: ProcessLease,
    readonly conn: AcpConnection,
    readonly info: AcpAgentInfo,
    { launch, idleMs, onExit }: StartOptions,
  ) {
    this.launch = launch;
    this.#idle = stopWhenIdle(idleMs, () => void this.dispose());
    this.#idle.touch();
    conn.onNotification(({ method, params }) => method === 'session/update' && this.#update(params));
    conn.handler = (method, params) => {
      if (method !== 'session/request_permission') {
        throw new AcpRpcError('remote', acpCodes.methodNotFound, 'This action is not available.');
      }
      return this.sessions.get(asText(params.sessionId))?.turn?.permission(params) ?? cancelledOutcome;
    };
    conn.onClose(() => {
      this.#idle.clear();
      attempt(() => onExit?.(this));
      this.sessions.clear();
    });
  }

  static async start(
    { supervisor, paths }: Pick<Services, 'paths' | 'supervisor'>,
    options: StartOptions,
  ): Promise<AcpAgent> {
    const { key, launch, env, signal, signInMs } = options;
    signal.throwIfAborted();
    const lease = supervisor.spawn({
      command: launch.command,
      args: launch.args,
      owner: `acp:${key}`,
      kind: 'heavy',
      cwd: engineCwdDir(paths),
      env: cliEnv(env, { ...pastTheProxy(env), ...launch.env, ...(!signInMs && launch.ownSignIn?.withoutBrowser) }),
      stdio: ['pipe', 'pipe', 'ignore'],
    });
    if (signInMs) lease.mayOpenBrowser();
    try {
      const conn = new AcpConnection(lease.child);
      // Before the line reader, which would take the mark for broken output.
      lease.child.stdout?.prependListener('data', (chunk: string) => {
        if (launch.ownSignIn && chunk.includes(launch.ownSignIn.terminalMark)) conn.close(signedOut());
      });
      const stop = () => conn.close(stopped());
      signal.addEventListener('abort', stop);
      conn.onClose(() => {
        signal.removeEventListener('abort', stop);
        void lease.release();
      });
      const agent = new AcpAgent(lease, conn, await acpHandshake(conn, signInMs), options);
      await agent.#signInSilently();
      return agent;
    } catch (error) {
      await lease.release();
      throw error;
    }
  }

  get running(): boolean {
    return !this.conn.isClosed;
  }

  /** Whether anything holds it. */
  get busy(): boolean {
    return this.#idle.busy;
  }

  addSession(session: Omit<AcpSession, 'config'>, answer: unknown): AcpSession {
    const added = { ...session, config: this.#configIn(answer) };
    this.sessions.set(added.id, added);
    return added;
  }

  /** Gives the function that ends the turn. */
  beginTurn(session: AcpSession, handlers: TurnHandlers): () => void {
    this.lease.carriesTurn();
    session.turn = handlers;
    return () => {
      if (session.turn === handlers) session.turn = undefined;
    };
  }

  /** It is not stopped for idleness while the work lasts. */
  holding<T>(work: () => Promise<T>): Promise<T> {
    return work().finally(this.#idle.hold());
  }

  /** Opens a session only to see whether that works and what it offers. */
  probe(cwd: string, timeoutMs: number): Promise<AcpSessionConfig> {
    return this.holding(async () => {
      const answer = asObject(await this.conn.request('session/new', { cwd, mcpServers: [] }, timeoutMs));
      await this.closeSession(asText(answer.sessionId));
      return this.#configIn(answer);
    });
  }

  async closeSession(sessionId: string): Promise<void> {
    this.sessions.delete(sessionId);
    if (!sessionId || !this.info.closeSession) return;
    await this.conn.request('session/close', { sessionId }, 2 * secondMs).catch(() => {});
  }

  mayOpenBrowser(): void {
    this.lease.mayOpenBrowser();
  }

  dispose(): Promise<void> {
    this.conn.close(stopped());
    return this.lease.release();
  }

  /** The answer of a resume need not name the models: they are those of the last session that did. */
  #configIn(answer: unknown): AcpSessionConfig {
    const config = readAcpConfig(answer, this.#offered);
    if (config.models.length > 0) this.#offered = { ...config, model: undefined, effort: undefined };
    return config;
  }

  #update({ sessionId, update }: JsonObject): void {
    const session = this.sessions.get(asText(sessionId));
    if (!session || !isPlainObject(update)) return;
    if (update.sessionUpdate === 'config_option_update') session.config = readAcpConfig(update, session.config);
    session.turn?.update(update);
  }

  async #signInSilently(): Promise<void> {
    const method = this.info.authMethods.find(({ id }) => this.launch.silentAuth?.test(id));
    if (!method) return;
    const params = { methodId: method.id, _meta: { headless: true } };
    const answer = await this.conn.request('authenticate', params, 30 * secondMs).catch(() => {});
    this.email = firstChars(asText(asObject(asObject(answer)._meta).email), 200) || undefined;
  }
}

function signedOut(): AcpRpcError {
  return new AcpRpcError('remote', acpCodes.authRequired, 'Authentication required.');
}

function stopped(): AcpRpcError {
  return acpClosed('The agent was stopped.');
}
