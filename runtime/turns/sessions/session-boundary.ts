import { hourMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { EngineSessionStore } from '../../storage/runs/engine-session-store.ts';
import { hasMissedTurns, isPending } from '../ledger/context-item.ts';

interface SessionBoundary {
  /** The next turn starts a new context. */
  at: boolean;
  why?: string;
  /** The catalog's id of the model that the context is on. */
  on?: string;
}

/** Where a change of model costs nothing. An engine without sessions is always there. */
export function sessionBoundary({ db, clock, ledger }: Services, agentId: string, thread: string): SessionBoundary {
  const session = new EngineSessionStore(db).newest(agentId, thread);
  if (!session) return { at: true, why: 'no session yet' };
  const on = session.model;
  const items = ledger.store(agentId, thread).inPlay();
  if (hasMissedTurns(items, session.engine)) return { at: true, why: 'no session yet' };
  if (items.some(isPending)) return { at: true, why: 'a fold', on };
  return clock.now() - session.updatedAt > hourMs ? { at: true, why: 'idle for over an hour', on } : { at: false, on };
}
