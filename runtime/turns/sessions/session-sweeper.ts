import { attempt } from '../../../common/attempt.ts';
import { errorText } from '../../../common/errors.ts';
import { isSplitThread } from '../../../common/threads.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { engineIds } from '../../engines/contract/engine.ts';
import type { Services } from '../../services.ts';
import { isWorking } from './drop-sessions.ts';
import { EngineSessionStore, onSessionChange, type Superseded, supersededSessions } from './engine-session-store.ts';

const maxPerSweep = 200;
const maxAttempts = 3;
const runsLookedAt = 50;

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
    const wipes = new Map<string, () => Promise<unknown>>();
    for (const { key, value, updatedAt } of due.slice(0, maxPerSweep)) {
      const outcome = value ? await this.#delete(value, wipes) : 'gone';
      if (!this.#stopListening) return;
      const attempts = (value?.attempts ?? 0) + 1;
      if (outcome === 'failed' && attempts < maxAttempts)
        kv.set(supersededSessions, key, { ...value, attempts }, updatedAt);
      else if (outcome !== 'later') kv.delete(supersededSessions, key);
    }
    for (const wipe of wipes.values()) await guardedAsync(this.services.log, 'deleted sessions not wiped', wipe);
  }

  /** Adds to `wipes`, by account, what is to be done after the last deletion. */
  async #delete(entry: Superseded, wipes: Map<string, () => Promise<unknown>>): Promise<'gone' | 'later' | 'failed'> {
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
      wipes.set(account.id, async () => engine.wipeDeleted?.(account));
      return 'gone';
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
