import { guardedAsync } from '../../../machine/log/log.ts';
import { type EngineSession, EngineSessionStore } from '../../storage/runs/engine-session-store.ts';
import { hasMissedTurns, isPending, totalCost } from '../ledger/context-item.ts';
import type { AttemptContext } from './attempt-context.ts';
import { applyMarks, foldToFit, historyRoom, usableWindow } from './context-room.ts';
import { revertSession } from './revert-session.ts';
import { clearVolatileSent } from './session-records.ts';

/** The stored session, if the turn may go on in it. Else it is removed, and the ledger made to fit a new one. */
export async function resumableSession(
  context: AttemptContext,
  stored: EngineSession | undefined,
): Promise<EngineSession | undefined> {
  const { services, turn, store, key } = context;
  const room = historyRoom(context);
  const renewal = stored && (await whyRenewed(context, stored, room));
  if (stored && !renewal) return stored;

  const isFull = renewal === 'context' || totalCost(store.shown()) > room;
  const reverted = stored && renewal === 'fold' && !isFull ? await revertSession(context, stored) : undefined;
  if (!reverted) {
    if (renewal) turn.note({ sessionRenewed: renewal });
    new EngineSessionStore(services.db).remove(key.agentId, key.thread, key.engine, services.clock.now());
    clearVolatileSent(services.kv, key);
    if (isFull) await foldToFit(context, room);
  }
  applyMarks(context);
  return reverted;
}

async function whyRenewed(context: AttemptContext, stored: EngineSession, room: number): Promise<string | undefined> {
  const { services, turn, engine, store } = context;
  const { account } = turn.route;
  if (stored.accountId !== account.id) return 'account';
  const mayResume = () => engine.managedResume?.(account, stored.ref) ?? true;
  if (!(await guardedAsync(services.log, 'session not checked', mayResume))) return 'managed-shell';
  const items = store.inPlay();
  if (hasMissedTurns(items, engine.id)) return 'engine';
  // The engine's own count decides. The ledger's, which is about twice as high, bounds an engine that gives none.
  if ((stored.contextTokens ?? 0) > usableWindow(context) || totalCost(items) > 2 * room) return 'context';
  return items.some(isPending) ? 'fold' : undefined;
}
