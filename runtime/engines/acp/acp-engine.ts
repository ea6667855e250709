import { rm } from 'node:fs/promises';
import { dropUndefined } from '../../../common/columns.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { providerName } from '../../../common/models/providers.ts';
import type { Account } from '../../../common/records/account.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { cliConfigDir } from '../../models/accounts/sign-ins/homes/home-places.ts';
import type { Outside } from '../../outside/outside.ts';
import type { Services } from '../../services.ts';
import { engineCwdDir } from '../../storage/data-paths.ts';
import type { AccountCheck, AuthMethod, Engine, ListedModel } from '../contract/engine.ts';
import { engineErrors } from '../contract/engine-errors.ts';
import { emitEvent } from '../contract/engine-event.ts';
import type { EngineRequest, EngineResult } from '../contract/engine-request.ts';
import { liveBlock } from '../shared/input-parts.ts';
import { AcpProcesses } from './acp-processes.ts';
import { authenticateAcp } from './authenticate-acp.ts';
import type { AcpAgent, AcpSession } from './connection/acp-agent.ts';
import { AcpRpcError, acpCodes, isAcpAuthRequired, isAcpError } from './connection/acp-errors.ts';
import { type AcpSessionConfig, acpModelListing, readAcpConfig } from './connection/session-config.ts';
import { acpAgentSpec, hubServer } from './launch/acp-agents.ts';
import type { AcpLaunch } from './launch/acp-launcher.ts';
import { holdsAgentSettings } from './launch/folder-settings.ts';
import { McpAddresses } from './mcp-addresses.ts';
import { acpFailure, type Ending, interrupted, sessionLost, signedOutText } from './turn/endings.ts';
import { runAcpTurn } from './turn/run-acp-turn.ts';
import { untilAborted } from './until-aborted.ts';

const offerKeptMs = 10 * minuteMs;

/** Runs turns on the coding agents that speak the Agent Client Protocol: a session for each thread, a prompt for each turn. */
export class AcpEngine implements Engine {
  readonly id = 'acp';
  readonly caps = { sessions: true, mcp: true, images: true, rebase: true, ownTools: 'reads' as const };
  readonly #addresses = new McpAddresses();
  readonly #processes: AcpProcesses;
  readonly #offers = new Map<string, { models: ListedModel[]; at: number }>();

  constructor(
    private readonly services: Services,
    private readonly cancelGraceMs = 10 * secondMs,
  ) {
    this.#processes = new AcpProcesses(services, ({ sessions }) => {
      for (const { proxyKey } of sessions.values()) this.#addresses.drop(proxyKey);
    });
  }

  longestCallMs({ provider }: Account): number | undefined {
    return acpAgentSpec(provider)?.longestCallMs;
  }

  async listModels(account: Account): Promise<ListedModel[]> {
    const offer = this.#offers.get(account.id);
    if (offer && Math.abs(this.services.clock.now() - offer.at) < offerKeptMs) return offer.models;
    const { agent, config, failure } = await this.#probe(account);
    if (failure && !isAcpAuthRequired(failure)) throw failure;
    const none = readAcpConfig({});
    return agent ? listing(agent, config ?? none) : acpModelListing(none, providerName(account.provider), false, false);
  }

  async checkAccount(account: Account): Promise<AccountCheck> {
    try {
      const wasRunning = this.#processes.isRunning(account);
      let { agent, failure } = await this.#probe(account);
      // Such an agent reads its login only as it starts.
      if (agent?.launch.silentAuth && isAcpAuthRequired(failure)) {
        await agent.dispose();
        if (wasRunning) ({ agent, failure } = await this.#probe(account));
      }
      if (!failure) return dropUndefined({ state: 'ok', email: agent?.email });
      const name = providerName(account.provider);
      if (isAcpAuthRequired(failure)) return { state: 'needs_login', message: `Sign in to ${name}.` };
      return { state: 'error', message: `${name} did not answer the account check.` };
    } catch (error) {
      return { state: 'error', message: errorText(error) };
    }
  }

  async authMethods(account: Account): Promise<AuthMethod[]> {
    try {
      return (await this.#processes.get(account)).info.authMethods;
    } catch (error) {
      const id = isAcpAuthRequired(error) && acpAgentSpec(account.provider)?.ownSignIn?.methodId;
      if (id) return [{ id, name: id, description: '' }];
      throw error;
    }
  }

  /** Throws the agent's refusal. */
  async authenticate(account: Account, methodId?: string): Promise<boolean | 'timeout'> {
    const outcome = await authenticateAcp(this.#processes, account, methodId);
    if (outcome === true) this.#offers.delete(account.id);
    return outcome;
  }

  async run(request: EngineRequest): Promise<EngineResult> {
    let agent: AcpAgent | undefined;
    try {
      agent = await untilAborted(this.#processes.get(request.account), request.signal);
    } catch (error) {
      const isSignedOut = isAcpAuthRequired(error);
      const said = isSignedOut ? signedOutText(providerName(request.account.provider)) : errorText(error);
      // A program that does not start says nothing about its account.
      const details = isSignedOut ? undefined : { local: true };
      return { text: '', stop: 'error', error: { ...engineErrors.unavailable(said), ...(details && { details }) } };
    }
    if (!agent) return { text: '', ...interrupted };
    const started = agent;
    const { result, mayGoOn } = await agent.holding(() => this.#runOn(started, request));
    // An agent keeps the login that it once read: only a new process lets the check see that it is gone.
    const isSignedOut = result.error?.message === signedOutText(agent.launch.name);
    // What it still does for the stopped turn can be ended only with its process.
    if ((mayGoOn || isSignedOut) && !agent.busy) await agent.dispose();
    return result;
  }

  async deleteSession(account: Account, ref: string): Promise<string> {
    if (this.#processes.isRunning(account)) await (await this.#processes.get(account)).closeSession(ref);
    return deleteAcpSession(this.services.outside, account, ref);
  }

  stopBackground(): Promise<number> {
    return this.#processes.stop();
  }

  async dispose(): Promise<void> {
    await Promise.all([this.#processes.dispose(), this.#addresses.close()]);
  }

  async #runOn(agent: AcpAgent, request: EngineRequest): Promise<{ result: EngineResult; mayGoOn?: boolean }> {
    const isHeld = agent.sessions.has(request.session?.ref ?? '');
    const opened = await untilAborted(this.#session(agent, request), request.signal);
    if (!opened || 'stop' in opened) return { result: { text: '', ...(opened ?? interrupted) } };
    const session = opened;
    this.#remember(request.account, agent, session.config);
    this.#addresses.bind(session.proxyKey, request.mcp);
    const context = contextText(request, session, agent.launch, isHeld);
    try {
      return await runAcpTurn(this.services, { agent, session, request, context, cancelGraceMs: this.cancelGraceMs });
    } finally {
      this.#addresses.unbind(session.proxyKey, request.mcp);
      // A helper call's session is never continued.
      if (!request.mcp && !request.keep && request.tools.length === 0) {
        void this.deleteSession(request.account, session.id).catch(() => {});
      }
    }
  }

  async #session(agent: AcpAgent, request: EngineRequest): Promise<AcpSession | Ending> {
    const { paths, clock } = this.services;
    const { name } = agent.launch;
    const held = request.session && agent.sessions.get(request.session.ref);
    if (held) return held;
    try {
      const aside = engineCwdDir(paths);
      // What agents left in a folder would be read as the instructions of a helper call.
      const cwd = !request.mcp || holdsAgentSettings(agent.launch.provider, request.cwd, aside) ? aside : request.cwd;
      return (await openAcpSession({ agent, addresses: this.#addresses, request, cwd })) ?? sessionLost(name);
    } catch (error) {
      return acpFailure(error, name, request.session !== undefined, clock.now());
    }
  }

  /** Fails only when the agent does not start, and not for want of a login. */
  async #probe(account: Account): Promise<{ agent?: AcpAgent; config?: AcpSessionConfig; failure?: unknown }> {
    let agent: AcpAgent | undefined;
    try {
      agent = await this.#processes.get(account);
      const config = await agent.probe(engineCwdDir(this.services.paths), 60 * secondMs);
      this.#remember(account, agent, config);
      return { agent, config };
    } catch (failure) {
      if (!agent && !isAcpAuthRequired(failure)) throw failure;
      return { agent, failure };
    }
  }

  #remember({ id }: Account, agent: AcpAgent, config: AcpSessionConfig): void {
    // The answer of a resume need not name the models.
    if (config.models.length === 0 && this.#offers.get(id)?.models.some(({ model }) => model !== 'default')) return;
    this.#offers.set(id, { models: listing(agent, config), at: this.services.clock.now() });
  }
}

function listing({ launch, info }: AcpAgent, config: AcpSessionConfig): ListedModel[] {
  return acpModelListing(config, launch.name, info.images, info.audio);
}

function contextText(request: EngineRequest, opened: AcpSession, { hint }: AcpLaunch, isHeld: boolean): string {
  const { session, system, mcp, closedFolder: folder = request.cwd } = request;
  const isNew = session === undefined;
  return [
    isNew && system.stable && `<my-instructions>\n${system.stable}\n</my-instructions>`,
    isNew && mcp && hint,
    // One that is opened again may start elsewhere than before.
    !isHeld &&
      mcp &&
      opened.cwd !== folder &&
      `My working folder is ${folder}. My built-in file and shell tools do not start there, so I use Tamsel's tools for files and commands.`,
    liveBlock(system.volatile),
  ]
    .filter(Boolean)
    .join('\n\n');
}

interface Opening {
  agent: AcpAgent;
  addresses: McpAddresses;
  request: EngineRequest;
  cwd: string;
}

/** Opens a new session, or the stored one that the running agent does not hold. Nothing when that one is lost. */
async function openAcpSession(opening: Opening): Promise<AcpSession | undefined> {
  const { agent, addresses, request, cwd } = opening;
  const ref = request.session?.ref;
  if (ref && !agent.info.resumeSession && !agent.info.loadSession) return undefined;
  const { mcpServers, key } = await hub(opening);
  try {
    const params = { cwd, mcpServers };
    const answer = await (ref
      ? reopen(agent, { sessionId: ref, ...params })
      : agent.conn.request('session/new', params, 60 * secondMs));
    const id = ref ?? asText(asObject(answer).sessionId);
    if (!id || id.length > 500) throw new AcpRpcError('remote', acpCodes.internal, 'no session id');
    return agent.addSession({ id, cwd, proxyKey: key }, answer);
  } catch (error) {
    addresses.drop(key);
    if (ref && isAcpError(error, 'remote') && !isAcpAuthRequired(error)) return undefined;
    throw error;
  }
}

async function reopen({ conn, info }: AcpAgent, params: JsonObject): Promise<unknown> {
  const send = (method: string) => conn.request(method, params, 120 * secondMs);
  if (!info.resumeSession) return send('session/load');
  return send('session/resume').catch((error) => {
    if (info.loadSession && isAcpError(error, 'remote') && error.rpcCode === acpCodes.methodNotFound) {
      return send('session/load');
    }
    throw error;
  });
}

/** The route is bound at once: the agent lists the tools while it opens the session. */
async function hub({ agent, addresses, request }: Opening): Promise<{ mcpServers: JsonObject[]; key?: string }> {
  if (!request.mcp) return { mcpServers: [] };
  if (!agent.info.mcpHttp) {
    emitEvent(request, { type: 'status', note: `${agent.launch.name} cannot use Tamsel tools (no HTTP MCP)` });
    return { mcpServers: [] };
  }
  const { key, url } = await addresses.endpoint();
  addresses.bind(key, request.mcp);
  return { mcpServers: [{ type: 'http', name: hubServer, url, headers: [] }], key };
}

async function deleteAcpSession(outside: Outside, account: Account, id: string): Promise<string> {
  const filesOf = acpAgentSpec(account.provider)?.sessionFiles;
  const configDir = cliConfigDir(account, outside);
  if (typeof filesOf !== 'function' || !configDir) {
    throw new OstrelError('unavailable', `It is not known where ${providerName(account.provider)} keeps its sessions.`);
  }
  // It becomes part of paths.
  if (!/^[\w-]{8,}$/.test(id)) return 'missing';
  const paths = await filesOf(configDir, id);
  for (const path of paths) await rm(path, { recursive: true, force: true });
  return 'deleted';
}
