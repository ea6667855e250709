import { OstrelError } from '../../../../common/errors.ts';
import type { Account, UsageLimits } from '../../../../common/records/account.ts';
import type { Clock } from '../../../../common/time/clock.ts';
import type { ProgramFinder } from '../../../models/programs/program-finder.ts';
import type { Outside } from '../../../outside/outside.ts';
import type { SecurityGate } from '../../../security/security-gate.ts';
import { codexTranscriptPath } from '../../cli/native-sessions/codex-transcript-path.ts';
import type { ManagedPaths } from '../../cli/native-sessions/managed-paths.ts';
import { NativeSessionSeal } from '../../cli/native-sessions/native-session-seal.ts';
import type { SystemPrompt } from '../../contract/engine-request.ts';
import { CodexModels } from '../account/codex-models.ts';
import type { CodexConnection } from '../app-server/codex-connection.ts';
import type { CodexServerOptions } from '../app-server/codex-server.ts';
import { CodexHost } from './codex-host.ts';
import { guardConfig } from './thread-config.ts';
import { threadSettings } from './thread-settings.ts';

export interface CodexOptions
  extends Pick<CodexServerOptions, 'supervisor' | 'cwd' | 'version' | 'env' | 'idleMs' | 'log'> {
  finder: Pick<ProgramFinder, 'find'>;
  outside: Pick<Outside, 'env' | 'home'>;
  clock: Clock;
  managed?: ManagedPaths;
  /** The bundle of the thread that wipes what was deleted from Codex's databases. */
  rewriteWorker: URL;
  security(): SecurityGate;
  commandRefusal(command: string | string[], cwd?: string): string | undefined;
  onLimits(accountId: string, limits: UsageLimits): void;
}

export const notStartedText = 'Codex is not installed or could not start.';

/** What the engine's operations share. */
export class CodexContext {
  readonly hosts = new Map<string, CodexHost>();
  readonly models = new CodexModels();
  readonly trust: NativeSessionSeal;
  /** Rebuilt threads whose first turn has not run. */
  readonly fresh = new Set<string>();
  /** Threads that a failed revert left unusable. */
  readonly cut = new Set<string>();

  constructor(readonly options: CodexOptions) {
    this.trust = new NativeSessionSeal('codex', options.managed, ({ home }, threadId, known) =>
      codexTranscriptPath(options.outside, home, threadId, known),
    );
  }

  async host({ id, home }: Account): Promise<CodexHost> {
    const { finder, onLimits } = this.options;
    const known = this.hosts.get(id);
    if (known) return known;
    const executable = await finder.find('codex');
    if (!executable) throw new OstrelError('unavailable', 'Codex is not installed.', { details: { missing: true } });
    const options = { ...this.options, key: id, home, executable };
    const host = this.hosts.get(id) ?? new CodexHost({ ...options, onLimits: (limits) => onLimits(id, limits) });
    this.hosts.set(id, host);
    return host;
  }

  async working<T>(account: Account, job: (rpc: CodexConnection, host: CodexHost) => Promise<T>): Promise<T> {
    const host = await this.host(account);
    return host.server.working((rpc) => job(rpc, host));
  }

  /** The settings of an agent's thread, and the mark by which a change of its security settings is noticed. */
  settings(request: { agentId: string; runId: string; model: string; cwd: string; system?: SystemPrompt }) {
    const scope = this.options.security().fileScope(request);
    const config = guardConfig(scope);
    return { scope, settings: threadSettings(request, config), guard: JSON.stringify([scope.mode, config]) };
  }

  seal(account: Account, { server, loaded }: CodexHost, threadId: string): Promise<void> {
    return this.trust.sealed(account, threadId, server.cliVersion, loaded.get(threadId)?.path);
  }

  async refreshCodexExecutable(): Promise<void> {
    const executable = await this.options.finder.find('codex', { force: true });
    if (executable) for (const { server } of this.hosts.values()) server.useExecutable(executable);
  }
}
