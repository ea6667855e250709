import { setMaxListeners } from 'node:events';
import { OstrelError } from '../../../common/errors.ts';
import { providerName } from '../../../common/models/providers.ts';
import type { Account } from '../../../common/records/account.ts';
import { agentChildEnv } from '../../ot/agent-child-env.ts';
import type { Services } from '../../services.ts';
import { AcpAgent } from './connection/acp-agent.ts';
import { isAcpAuthRequired, isAcpError } from './connection/acp-errors.ts';

/** One agent process for each account, started on first use. */
export class AcpProcesses {
  readonly #starts = new Map<string, Promise<AcpAgent>>();
  readonly #started = new Map<string, AcpAgent>();
  readonly #stopping = new AbortController();

  constructor(
    private readonly services: Services,
    private readonly onExit: (agent: AcpAgent) => void,
  ) {
    setMaxListeners(0, this.#stopping.signal);
  }

  /** Fails with a text for the person, or with the agent's own error when it does not start without a login. */
  get(account: Account): Promise<AcpAgent> {
    const start = this.#starts.get(account.id) ?? this.#start(account);
    this.#starts.set(account.id, start);
    return start;
  }

  /** A process of its own, the only one that may open the browser. The caller ends it. */
  async forSignIn(account: Account, signInMs: number): Promise<AcpAgent | undefined> {
    const { services } = this;
    const launch = await services.accounts.acpLauncher.resolve(account);
    const options = { key: `sign-in:${account.id}`, env: services.outside.env, signal: this.#stopping.signal };
    return launch && AcpAgent.start(services, { ...options, launch, signInMs });
  }

  isRunning({ id }: Account): boolean {
    return this.#started.has(id);
  }

  /** Says how many it stopped. */
  async stop(which: (agent: AcpAgent) => boolean = () => true): Promise<number> {
    return (await Promise.all([...this.#started.values()].filter(which).map((agent) => agent.dispose()))).length;
  }

  async dispose(): Promise<void> {
    const stopped = this.stop();
    this.#stopping.abort();
    await stopped;
  }

  async #start(account: Account): Promise<AcpAgent> {
    const { services } = this;
    const { id, label, provider } = account;
    const onExit = (agent: AcpAgent) => {
      this.#starts.delete(id);
      this.#started.delete(id);
      this.onExit(agent);
    };
    let problem: string;
    try {
      const launch = await services.accounts.acpLauncher.resolve(account);
      const options = { key: id, env: agentChildEnv(services), signal: this.#stopping.signal, onExit };
      const agent = launch && (await AcpAgent.start(services, { ...options, launch }));
      if (agent?.running) this.#started.set(id, agent);
      if (agent) return agent;
      problem = `${label} is not installed.`;
    } catch (error) {
      if (isAcpAuthRequired(error)) {
        this.#starts.delete(id);
        throw error;
      }
      const what = isAcpError(error, 'remote') ? 'speaks an unsupported ACP version' : 'could not start';
      problem = `${providerName(provider)} ${what}.`;
    }
    this.#starts.delete(id);
    throw new OstrelError('unavailable', problem);
  }
}
