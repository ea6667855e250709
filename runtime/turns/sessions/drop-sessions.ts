import type { Services } from '../../services.ts';
import type { Database } from '../../storage/database.ts';
import { EngineSessionStore } from '../../storage/runs/engine-session-store.ts';
import { RunStore } from '../journal/run-store.ts';

/** For each agent, what ends its wait. */
const waits = new WeakMap<Database, Map<string, () => void>>();

/** The agent's next turn starts a new session from the ledger. */
export function dropAgentSessions(db: Database, agentId: string): void {
  const sessions = new EngineSessionStore(db);
  for (const { conversationId, engine } of sessions.ofAgent(agentId)) sessions.remove(agentId, conversationId, engine);
}

/** They hold what is to be forgotten. A running turn would save its session again at its end. */
export function forgetSessionsWhenIdle({ db, bus }: Pick<Services, 'db' | 'bus'>, agentId: string): void {
  const ends = waits.get(db) ?? new Map<string, () => void>();
  waits.set(db, ends);
  const endWait = () => {
    ends.get(agentId)?.();
    ends.delete(agentId);
  };
  const dropIfIdle = () => {
    if (isWorking(db, agentId)) return;
    endWait();
    new EngineSessionStore(db).forget(agentId);
  };
  endWait();
  ends.set(
    agentId,
    bus.on('run.upserted', (run) => run.agentId === agentId && dropIfIdle()),
  );
  dropIfIdle();
}

export function isWorking(db: Database, agentId: string): boolean {
  return new RunStore(db).unfinished().some((run) => run.agentId === agentId);
}
