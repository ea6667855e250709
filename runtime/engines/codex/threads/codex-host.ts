import type { JsonObject } from '../../../../common/json.ts';
import { asObject, asText } from '../../../../common/json.ts';
import type { UsageLimits } from '../../../../common/records/account.ts';
import type { Clock } from '../../../../common/time/clock.ts';
import { codexUsage } from '../../../models/accounts/usage/codex-usage.ts';
import type { CodexServerOptions } from '../app-server/codex-server.ts';
import { CodexServer } from '../app-server/codex-server.ts';
import { totalIn } from '../turn/turn-usage.ts';
import { releaseThread } from './thread-requests.ts';

interface LoadedThread {
  cwd: string;
  /** The file in which Codex keeps it. */
  path?: string;
  /** The security settings that it was opened under; a kept helper has none. */
  guard?: string;
}

type HostOptions = Omit<CodexServerOptions, 'onLimits' | 'onExit' | 'onNotification'> & {
  clock: Clock;
  onLimits(limits: UsageLimits): void;
};

/** An account's server, with what the engine knows of its threads and limits. */
export class CodexHost {
  readonly server: CodexServer;
  readonly loaded = new Map<string, LoadedThread>();
  /** By thread: the end of a turn that was stopped before Codex had said that it started. */
  readonly lateEnds = new Map<string, Promise<unknown>>();
  /** Each thread's tokens over its whole life, as Codex last reported them. */
  readonly tokenTotals = new Map<string, number | undefined>();
  /** The running turns that hear of pushed limits. */
  readonly watchers = new Set<(limits: UsageLimits) => void>();
  lastLimits?: UsageLimits;

  constructor({ clock, onLimits, ...options }: HostOptions) {
    this.server = new CodexServer({
      ...options,
      onLimits: ({ rateLimits, ...rest }) => {
        const limits = codexUsage({ ...byLimitId(asObject(rateLimits)), ...rest }, clock.now());
        if (!limits) return;
        this.lastLimits = limits;
        onLimits(limits);
        for (const watcher of this.watchers) watcher(limits);
      },
      onNotification: ({ method, params }) => {
        if (method === 'thread/tokenUsage/updated') this.tokenTotals.set(asText(params.threadId), totalIn(params));
        if (method === 'thread/closed') this.tokenTotals.delete(asText(params.threadId));
      },
      onExit: () => {
        this.loaded.clear();
        this.lateEnds.clear();
        this.tokenTotals.clear();
      },
    });
  }

  async release(threadId: string): Promise<void> {
    const rpc = this.server.current;
    this.loaded.delete(threadId);
    this.tokenTotals.delete(threadId);
    if (rpc) await releaseThread(rpc, threadId);
  }
}

/** A push names one limit. One model's own limit must not be taken for that of the whole plan. */
function byLimitId(limit: JsonObject): JsonObject {
  return { rateLimitsByLimitId: { [asText(limit.limitId) || 'codex']: limit } };
}
