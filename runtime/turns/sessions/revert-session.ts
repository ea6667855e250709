import type { EngineSession } from '../../storage/runs/engine-session-store.ts';
import { EngineSessionStore } from '../../storage/runs/engine-session-store.ts';
import { isPending } from '../ledger/context-item.ts';
import type { AttemptContext } from './attempt-context.ts';
import { rebuildSession } from './rebuild-session.ts';
import type { TurnMark } from './session-records.ts';
import { readTurnMarks, readVolatileSent, saveMissed, saveTurnMarks, saveVolatileSent } from './session-records.ts';

// A fold of recent items need not cost the whole session: what came before them stays in the provider's cache.

const maxMarks = 30;

/** Takes the session back to before the first turn that a fold has changed, and puts the rest in as it now stands. */
export async function revertSession(
  context: AttemptContext,
  stored: EngineSession,
): Promise<EngineSession | undefined> {
  const { services, turn, store, key } = context;
  const { kv, clock, db } = services;
  const marks = readTurnMarks(kv, key, stored.ref);
  const changed = store.inPlay().find(isPending)?.order ?? 0;
  const mark = marks.findLast(({ from }) => from <= changed);
  if (!mark || stored.model !== turn.route.modelId) return undefined;

  saveTurnMarks(kv, key, stored.ref, marks.slice(0, marks.indexOf(mark)), clock.now());
  const stable = readVolatileSent(kv, key, stored.ref)?.stable;
  saveVolatileSent(kv, key, stored.ref, { sections: mark.sections, stable }, clock.now());
  saveMissed(kv, key, stored.ref, undefined, clock.now());
  const reverted = await rebuildSession(context, stored.generation + 1, { ...mark, ref: stored.ref });
  if (!reverted) return undefined;
  const session = { ...stored, ...reverted, contextTokens: undefined, updatedAt: clock.now() };
  new EngineSessionStore(db).save(session);
  return session;
}

/** Notes a turn that has ended. `mustStay`: it brought what the ledger cannot bring again, so no revert may pass it. */
export function markTurn(
  { services: { kv, clock }, engine, key }: AttemptContext,
  ref: string,
  { turn, from, sections = {}, mustStay }: Partial<TurnMark> & { mustStay: boolean },
): void {
  if (!engine.caps.revert) return;
  const marks = readTurnMarks(kv, key, ref);
  if (mustStay) saveTurnMarks(kv, key, ref, [], clock.now());
  // The input of an unanswered turn is recorded anew in its old place, and the session holds it from the first time.
  else if (turn && from && from > (marks.at(-1)?.from ?? 0)) {
    saveTurnMarks(kv, key, ref, [...marks, { turn, from, sections }].slice(-maxMarks), clock.now());
  }
}
