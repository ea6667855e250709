import { OstrelError } from '../../../common/errors.ts';
import type { Effort } from '../../../common/models/effort-levels.ts';
import type { Account } from '../../../common/records/account.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { agentChildEnv } from '../../ot/agent-child-env.ts';
import type { Services } from '../../services.ts';
import { accountsDirs, claudeTranscriptsDir, engineCwdDir, enginePromptsDir } from '../../storage/data-paths.ts';
import { commandRefusal } from '../../tools/shell/command-refusal.ts';
import { runCli } from '../cli/run-cli.ts';
import type { AccountCheck, Engine, ListedModel } from '../contract/engine.ts';
import type { EngineRequest, EngineResult, SessionRef } from '../contract/engine-request.ts';
import type { ForkRequest, KeepOpenRequest, RebuildProbe, RebuildRequest } from '../contract/session-requests.ts';
import { ClaudeAuthProbe, unansweredCheck } from './account/auth-probe.ts';
import { claudeModelList } from './account/model-list.ts';
import { type ClaudeOptions, envFor, notInstalledText, requireClaude } from './claude-cli.ts';
import { ClaudeState } from './engine-state.ts';
import { keptTurn, startKept } from './kept/kept-turn.ts';
import { runTurn } from './turn/run-turn.ts';
import { isToolTurn } from './turn/turn-launch.ts';

export function createClaudeEngine(services: Services): ClaudeEngine {
  const { supervisor, finder, clock, outside, paths, managedPaths, log } = services;
  return new ClaudeEngine({
    supervisor,
    finder,
    clock,
    outside,
    env: agentChildEnv(services),
    cwd: engineCwdDir(paths),
    promptsDir: enginePromptsDir(paths),
    transcriptsDir: claudeTranscriptsDir(paths),
    accountsRoots: accountsDirs(paths),
    security: () => ({
      gate: services.security,
      commandRefusal: (command, cwd) => commandRefusal(services, command, { cwd }),
    }),
    managed: managedPaths,
    lifecycle: (note, about) => log.info(note, about),
  });
}

/** Runs turns on Claude Code, the coding agent that the person has installed and signed in to. */
class ClaudeEngine implements Engine {
  readonly id = 'claude';
  readonly caps = {
    sessions: true,
    mcp: true,
    images: true,
    rebase: true,
    structured: true,
    ownTools: 'asks' as const,
    fork: true,
    rebuild: true,
    trace: true,
  };
  readonly steerConfirms = true;
  readonly #state: ClaudeState;
  readonly #status: ClaudeAuthProbe;

  constructor(private readonly options: ClaudeOptions) {
    this.#state = new ClaudeState(options);
    this.#status = new ClaudeAuthProbe(options);
  }

  run(request: EngineRequest): Promise<EngineResult> {
    const state = this.#state;
    if (request.keep && !isToolTurn(request)) return keptTurn(state, request);
    return state.turns.preparing(request.runId, () => runTurn(state, request));
  }

  async steer(runId: string, text: string, taken?: () => void): Promise<boolean> {
    return this.#state.turns.steer(runId, text, taken);
  }

  async setModel(runId: string, model: string, effort: Effort): Promise<boolean> {
    return this.#state.turns.setModel(runId, model, effort, !this.#state.noEffort.has(model));
  }

  async checkAccount(account: Account, { background = false } = {}): Promise<AccountCheck> {
    try {
      const program = await this.options.finder.find('claude');
      if (!program) return { state: 'error', message: notInstalledText, missing: true };
      return await this.#status.check(program, account, background);
    } catch {
      return unansweredCheck;
    }
  }

  async listModels(account: Account): Promise<ListedModel[]> {
    const { noEffort } = this.#state;
    const isSignedIn = account.state !== 'needs_login';
    const probe = isSignedIn ? await this.#status.probe(await requireClaude(this.options), account) : undefined;
    if (probe?.failed && !probe.init)
      throw new OstrelError('unavailable', 'Claude Code did not answer the model list.');
    const models = claudeModelList(probe?.init, this.#state.windows(account));
    for (const { model, efforts } of models) noEffort[efforts.length === 0 ? 'add' : 'delete'](model);
    return models;
  }

  async purgeHistories(account: Account): Promise<{ purged: boolean; message?: string }> {
    const { purging, kept, sessions } = this.#state;
    if (purging.has(account.id)) {
      throw new OstrelError('conflict', "Claude Code is already deleting this account's histories.");
    }
    kept.closeAll(account.id);
    const purge = sessions
      .stopLeft()
      .then(() => sessions.allClosed())
      .then(() => purgeClaudeHistories(this.options, account))
      .finally(() => {
        purging.delete(account.id);
        sessions.folders.clear();
      });
    purging.set(account.id, Promise.allSettled([purge]));
    return purge;
  }

  async keepOpen(request: KeepOpenRequest): Promise<SessionRef> {
    return { ref: await startKept(this.#state, await requireClaude(this.options), request), generation: 1 };
  }

  async unload(_account: Account, ref: string): Promise<void> {
    this.#state.kept.get(ref)?.close();
  }

  async releaseIdle(): Promise<number> {
    return this.#state.kept.closeIdle();
  }

  rebuild(request: RebuildRequest): Promise<SessionRef & { items: number }> {
    return this.#state.sessions.rebuild(request);
  }

  rebuildVersion(): Promise<string | undefined> {
    return this.#state.sessions.transcripts.cliVersion();
  }

  probeRebuild(account: Account, cwd: string): Promise<RebuildProbe> {
    return this.#state.sessions.transcripts.probe(account, cwd);
  }

  fork(request: ForkRequest): Promise<SessionRef> {
    return this.#state.sessions.fork(request);
  }

  managedResume(account: Account, ref: string): Promise<boolean> {
    return this.#state.sessions.trust.trusted(account, ref);
  }

  deleteSession(account: Account, ref: string): Promise<string> {
    return this.#state.sessions.delete(account, ref);
  }

  stopBackground(): Promise<number> {
    return this.#state.sessions.stopLeft();
  }

  async dispose(): Promise<void> {
    const { kept, turns, sessions } = this.#state;
    kept.closeAll();
    await waitAtMost(secondMs, sessions.stopLeft());
    await turns.releaseAll();
    await waitAtMost(secondMs, sessions.allClosed());
  }
}

/** Has Claude Code delete every session that it keeps for the account. */
async function purgeClaudeHistories(
  options: ClaudeOptions,
  account: Account,
): Promise<{ purged: boolean; message?: string }> {
  const program = await requireClaude(options);
  const { code, stdout, stderr, timedOut } = await runCli(options.supervisor, program, ['purge', '--all', '--yes'], {
    owner: `claude-purge:${account.id}`,
    env: envFor(options, account),
    cwd: options.cwd,
    timeoutMs: 2 * minuteMs,
    maxBytes: mebibyte,
  });
  if (timedOut) throw new OstrelError('timeout', 'Claude Code did not finish deleting its histories.');
  const said = `${stdout}\n${stderr}`;
  const hadNone = /No Claude Code project data found/i.test(said);
  if (code === 0 && (/\bPurged\b/.test(said) || !hadNone)) return { purged: true };
  if (hadNone) return { purged: false, message: 'Claude Code had no stored sessions for this account.' };
  throw new OstrelError('internal', `Claude Code could not delete its histories (exit ${code ?? 'unknown'}).`);
}
