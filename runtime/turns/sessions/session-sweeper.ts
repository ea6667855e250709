import { attempt } from '../../../common/attempt.ts';
import { errorText } from '../../../common/errors.ts';
import { isSplitThread } from '../../../common/threads.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { engineIds } from '../../engines/contract/engine.ts';
import type { Services } from '../../services.ts';
import {
  EngineSessionStore,
  onSessionChange,
  type Superseded,
  supersededSessions,
} from '../../storage/runs/engine-session-store.ts';
import { isWorking } from './drop-sessions.ts';

const maxPerSweep = 200;
const maxAttempts = 3;
const runsLookedAt = 50;

type Outcome = 'gone' | 'later' | 'failed';
type Wipe = () => Promise<unknown>;

/** Deletes, at their engines, the sessions that were replaced a day ago or more, and at once those to be forgotten. */
export class SessionSweeper {
  #sweeping: Promise<unknown> = Promise.resolve();
  #stopListening?: () => void;

  constructor(private readonly services: Services) {}

  start(): void {
    this.#stopListening = onSessionChange(this.services.db, () => void this.sweep());
    void this.sweep();
  }

  stop(): void {
    this.#stopListening?.();
    this.#stopListening = undefined;
  }

  /** One sweep at a time. */
  sweep(): Promise<unknown> {
    this.#sweeping = this.#sweeping.then(() =>
      guardedAsync(this.services.log, 'session sweep failed', () => this.#sweep()),
    );
    return this.#sweeping;
  }

  async #sweep(): Promise<void> {
    if (!this.#stopListening) return;
    const { kv, clock } = this.services;
    const due = kv
      .list<Superseded>(supersededSessions)
      .filter(({ value, updatedAt }) => value?.forgotten || clock.now() - updatedAt >= dayMs)
      .sort((a, b) => a.updatedAt - b.updatedAt);
    const settle = ({ key, value, updatedAt }: (typeof due)[number], outcome: Outcome) => {
      const attempts = (value?.attempts ?? 0) + 1;
      if (outcome === 'failed' && attempts < maxAttempts)
        kv.set(supersededSessions, key, { ...value, attempts }, updatedAt);
      else if (outcome !== 'later') kv.delete(supersededSessions, key);
    };
    const deleted = new Map<string, { wipe: Wipe; entries: typeof due }>();
    for (const entry of due.slice(0, maxPerSweep)) {
      const outcome = entry.value ? await this.#delete(entry.value) : 'gone';
      if (!this.#stopListening) return;
      if (typeof outcome === 'string') {
        settle(entry, outcome);
        continue;
      }
      const { accountId, wipe } = outcome;
      const { entries = [] } = deleted.get(accountId) ?? {};
      deleted.set(accountId, { wipe, entries: [...entries, entry] });
    }
    // Once for each account, and again with the next sweep where the program was at its files.
    for (const { wipe, entries } of deleted.values()) {
      const isWiped = await guardedAsync(this.services.log, 'deleted sessions not wiped', () =>
        wipe().then(() => true),
      );
      for (const entry of entries) settle(entry, isWiped ? 'gone' : 'failed');
    }
  }

  /** Where its program's databases still hold what it deleted, gives what wipes them. */
  async #delete(entry: Superseded): Promise<Outcome | { accountId: string; wipe: Wipe }> {
    const { db, accounts, engines, log } = this.services;
    const { agentId, ref } = entry;
    const engineId = engineIds.find((id) => id === entry.engine);
    const engine = engineId && attempt(() => engines.get(engineId));
    const account = accounts.get(entry.accountId ?? '');
    if (!engine?.deleteSession || !account || new EngineSessionStore(db).holds(entry.engine, ref)) return 'gone';
    if (!entry.forgotten && (isWorking(db, agentId) || !this.#hasSuccessor(entry))) return 'later';
    try {
      log.info('superseded session deleted', {
        agentId,
        engine: engineId,
        outcome: await engine.deleteSession(account, ref),
      });
      return engine.wipeDeleted ? { accountId: account.id, wipe: async () => engine.wipeDeleted?.(account) } : 'gone';
    } catch (error) {
      log.warn('superseded session not deleted', { agentId, engine: engineId, error: errorText(error) });
      return 'failed';
    }
  }

  /** An agent that is gone and a part that has ended get none, and need none. */
  #hasSuccessor({ agentId, conversationId: thread, at }: Superseded): boolean {
    const { agents, runs } = this.services;
    if (!agents.get(agentId) || isSplitThread(thread)) return true;
    return runs
      .listTopLevel(agentId, runsLookedAt)
      .some(({ status, endedAt = 0 }) => status === 'done' && endedAt >= at);
  }
}
