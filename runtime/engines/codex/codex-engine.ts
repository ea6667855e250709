import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { asObject, asText, isPlainObject } from '../../../common/json.ts';
import type { Effort } from '../../../common/models/effort-levels.ts';
import type { Account } from '../../../common/records/account.ts';
import { SharedWork } from '../../../common/shared-work.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import { codexUsage } from '../../models/accounts/usage/codex-usage.ts';
import { agentChildEnv } from '../../ot/agent-child-env.ts';
import type { Services } from '../../services.ts';
import { engineCwdDir } from '../../storage/data-paths.ts';
import { wipeDeletedRows } from '../../storage/deleted-rows/wipe-deleted-rows.ts';
import { commandRefusal } from '../../tools/shell/command-refusal.ts';
import type { AccountCheck, Engine, ListedModel, RealtimeChannel } from '../contract/engine.ts';
import type { EngineRequest, EngineResult, SessionRef, TraceCall } from '../contract/engine-request.ts';
import type { ForkRequest, KeepOpenRequest, RebuildProbe, RebuildRequest } from '../contract/session-requests.ts';
import { type CodexRpc, CodexRpcError, methodNotFound } from './app-server/codex-connection.ts';
import { probeCodexRebuild } from './rebuild/probe-codex-rebuild.ts';
import { forkThread, rebuildThread } from './rebuild/rebuild-thread.ts';
import { CodexContext, type CodexOptions, notStartedText } from './threads/codex-context.ts';
import { cleanTerminals, codexHelperThread, deleteThread, releaseThread } from './threads/thread-requests.ts';
import { threadSettings } from './threads/thread-settings.ts';
import type { CodexTurn } from './turn/codex-turn.ts';
import { runCodexTurn } from './turn/run-codex-turn.ts';

export function createCodexEngine(services: Services): CodexEngine {
  const { supervisor, finder, outside, clock, log } = services;
  return new CodexEngine({
    supervisor,
    finder,
    outside,
    clock,
    cwd: engineCwdDir(services.paths),
    version: services.host.app.version,
    env: agentChildEnv(services),
    managed: services.managedPaths,
    rewriteWorker: new URL('rewrite-worker.js', import.meta.url),
    security: () => services.security,
    commandRefusal: (command, cwd) => commandRefusal(services, command, { cwd }),
    onLimits: (id, limits) => guarded(log, 'limits update failed', () => services.accounts.updateLimits(id, limits)),
    log: (message, fields) => log.warn(message, fields),
  });
}

/** Runs turns on Codex, through one `codex app-server` for each account. */
class CodexEngine implements Engine {
  readonly id = 'codex';
  readonly steerConfirms = true;
  readonly caps = {
    sessions: true,
    dynamicTools: true,
    mcp: true,
    images: true,
    rebase: true,
    structured: true,
    ownTools: 'asks' as const,
    noShell: true,
    fork: true,
    rebuild: true,
    revert: true,
    trace: true,
  };

  readonly #context: CodexContext;
  readonly #running = new Map<string, CodexTurn>();
  readonly #warming = new SharedWork<void>();

  constructor(private readonly options: CodexOptions) {
    this.#context = new CodexContext(options);
  }

  async listModels(account: Account): Promise<ListedModel[]> {
    const { server } = await this.#context.host(account);
    return server.reading((rpc) => this.#context.models.list(rpc));
  }

  async checkAccount(account: Account, { details = false } = {}): Promise<AccountCheck> {
    try {
      const host = await this.#context.host(account);
      const check = await host.server.reading((rpc) => readCodexAccount(rpc, details, this.options.clock));
      host.lastLimits = check.limits ?? host.lastLimits;
      return check;
    } catch (error) {
      const isMissing = error instanceof OstrelError && error.details?.missing;
      return isMissing
        ? { state: 'error', message: error.message, missing: true }
        : { state: 'error', message: notStartedText };
    }
  }

  run(request: EngineRequest): Promise<EngineResult> {
    return runCodexTurn(this.#context, request, this.#running);
  }

  async steer(runId: string, text: string, taken?: () => void): Promise<boolean> {
    return this.#running.get(runId)?.steer(text, taken) ?? false;
  }

  recall(taken: () => void): boolean {
    return [...this.#running.values()].some((turn) => turn.recall(taken));
  }

  async tell(runId: string, call: TraceCall): Promise<boolean> {
    return this.#running.get(runId)?.tell(call) ?? false;
  }

  async setModel(runId: string, model: string, effort: Effort): Promise<boolean> {
    return this.#running.get(runId)?.setModel(model, effort) ?? false;
  }

  keepOpen(request: KeepOpenRequest): Promise<SessionRef> {
    return this.#context.working(request.account, async (rpc, { loaded }) => {
      const { id } = await codexHelperThread(rpc, threadSettings(request));
      if (!id) throw new OstrelError('unavailable', 'Codex did not start a session.');
      loaded.set(id, { cwd: request.cwd });
      return { ref: id, generation: 1 };
    });
  }

  async prewarm(account: Account): Promise<void> {
    if (this.warm(account)) return;
    await this.#warming.run(account.id, () =>
      this.#context.working(account, async (rpc) => {
        await releaseThread(rpc, (await codexHelperThread(rpc, threadSettings({ cwd: this.options.cwd }))).id);
      }),
    );
  }

  warm({ id }: Account): boolean {
    return this.#context.hosts.get(id)?.server.running ?? false;
  }

  async unload({ id }: Account, ref: string): Promise<void> {
    const host = this.#context.hosts.get(id);
    if (host?.loaded.has(ref)) await host.release(ref);
  }

  fork(request: ForkRequest): Promise<SessionRef> {
    return forkThread(this.#context, request);
  }

  rebuild(request: RebuildRequest): Promise<SessionRef & { items: number }> {
    return rebuildThread(this.#context, request);
  }

  rebuildVersion(account: Account): Promise<string | undefined> {
    return this.#context.working(account, async (_, { server }) => server.cliVersion);
  }

  probeRebuild(account: Account, cwd: string): Promise<RebuildProbe> {
    return this.#context.working(account, async (rpc, { server }) => {
      const probe = await probeCodexRebuild(rpc, threadSettings({ cwd }));
      return { ...probe, version: server.cliVersion ?? 'unknown', at: this.options.clock.now() };
    });
  }

  managedResume(account: Account, ref: string): Promise<boolean> {
    return this.#context.trust.trusted(account, ref);
  }

  deleteSession(account: Account, ref: string): Promise<string> {
    const { trust, fresh, cut } = this.#context;
    trust.forget(account, ref);
    return this.#context.working(account, async (rpc, { loaded }) => {
      if (loaded.has(ref)) await cleanTerminals(rpc, ref);
      const outcome = await deleteThread(rpc, ref).then(
        () => 'deleted',
        (error) => {
          if (error instanceof CodexRpcError && /no rollout found|thread not found/i.test(error.message))
            return 'missing';
          throw error;
        },
      );
      for (const known of [loaded, fresh, cut]) known.delete(ref);
      return outcome;
    });
  }

  /** Only in a home that the runtime made. */
  async wipeDeleted({ home }: Account): Promise<void> {
    for (const name of home ? await readdir(home) : []) {
      const kind = /^(state|thread_history|logs)_\d+\.sqlite$/.exec(name)?.[1];
      if (!home || !kind) continue;
      // Codex logs what tools gave, and does not always say in which thread.
      const emptied = kind === 'logs' ? 'logs' : undefined;
      await wipeDeletedRows({ file: join(home, name), emptied }, this.options.rewriteWorker);
    }
  }

  async stopBackground(): Promise<number> {
    const cleaning = [...this.#context.hosts.values()].flatMap(({ server: { current }, loaded }) =>
      current ? [...loaded.keys()].map((threadId) => cleanTerminals(current, threadId)) : [],
    );
    return (await Promise.all(cleaning)).filter(Boolean).length;
  }

  async consumeReset(account: Account, key: string, creditId?: string): Promise<string> {
    let isSent = false;
    const consume = (rpc: CodexRpc) => {
      isSent = true;
      return consumeResetCredit(rpc, key, creditId);
    };
    // "unavailable" tells the caller that no credit can have been spent.
    return this.#context.working(account, consume).catch((error) => {
      throw isSent ? error : new OstrelError('unavailable', notStartedText);
    });
  }

  async realtime(account: Account): Promise<RealtimeChannel> {
    const { server } = await this.#context.host(account);
    return {
      request: (method, params, timeoutMs) => server.working((rpc) => rpc.request(method, params, timeoutMs)),
      hold: () => server.beginTurn(),
    };
  }

  async dispose(): Promise<void> {
    const { trust, hosts } = this.#context;
    await trust.settled();
    await Promise.all([...hosts.values()].map(({ server }) => server.dispose()));
    hosts.clear();
  }
}

async function readCodexAccount(rpc: CodexRpc, details: boolean, clock: Clock): Promise<AccountCheck> {
  const answer = await rpc.request('account/read', { refreshToken: false }).then(asObject, () => undefined);
  if (!answer) return { state: 'error', message: 'Codex did not answer the account check.' };
  if (!isPlainObject(answer.account)) {
    return answer.requiresOpenaiAuth === false
      ? { state: 'ok' }
      : { state: 'needs_login', message: 'Sign in to Codex.' };
  }
  const { type, planType, email } = answer.account;
  const isPlan = type === 'chatgpt';
  const plan = asText(isPlan ? planType : type === 'apiKey' ? 'api' : type) || undefined;
  const read = () => rpc.request('account/rateLimits/read', { excludeResetCreditDetails: !details });
  const limits = isPlan ? codexUsage(await read().catch(() => undefined), clock.now()) : undefined;
  return dropUndefined({ state: 'ok' as const, plan, email: asText(email) || undefined, limits });
}

async function consumeResetCredit(rpc: CodexRpc, idempotencyKey: string, creditId?: string): Promise<string> {
  try {
    const answer = await rpc.request('account/rateLimitResetCredit/consume', { idempotencyKey, creditId }, minuteMs);
    return asText(asObject(answer).outcome);
  } catch (error) {
    if (!(error instanceof CodexRpcError)) throw error;
    if (error.rpcCode !== methodNotFound && !/method not found|unknown variant/i.test(error.message)) throw error;
    throw new OstrelError('unavailable', 'This Codex version cannot use resets. Update Codex, then try again.');
  }
}
