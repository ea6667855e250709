import type { SplitFacts } from '../../../common/records/split-facts.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { seedPart } from '../../splits/seeding/seed-part.ts';
import type { SplitSeed } from '../../splits/split-seed.ts';
import { EngineSessionStore } from '../../storage/runs/engine-session-store.ts';
import { isLive } from '../ledger/context-item.ts';
import { turnFolder } from '../presence/work-folder.ts';
import type { AttemptContext } from './attempt-context.ts';
import { copySessionRecords, historyKey } from './session-records.ts';

/** Gives the thread of a part what the part begins with. One that has begun already goes on from there. */
export async function seedThread(context: AttemptContext): Promise<void> {
  const { services, turn, key, store, prompt, offer } = context;
  const { agent, split: facts } = turn.work;
  const hasBegun =
    store.head().upTo > 0 ||
    store.shown().length > 0 ||
    new EngineSessionStore(services.db).newest(agent.id, key.thread);
  if (!facts || hasBegun) return;
  const { runId, route } = turn;
  const system = { stable: prompt.stable, volatile: prompt.volatile };
  const cwd = turnFolder(services, turn.work);
  const begin = () => seedPart(services, { agent, facts, runId, route, system, tools: offer.native, cwd });
  const about = { splitId: facts.splitId };
  const seed = await guardedAsync(services.log, 'seeding the split session failed; it starts fresh', begin, about);
  if (seed?.session) adoptSession(context, facts, seed.session);
  copyLiveRecord(context, facts);
}

/** The copied history ends on the sections that its origin was last told, so only what differs from them is news. */
function copyLiveRecord({ services: { kv, clock }, store, key }: AttemptContext, { parentThread }: SplitFacts): void {
  const ref = store.shown().findLast(isLive)?.itemId;
  const at = { ...key, engine: historyKey };
  if (ref) copySessionRecords(kv, { at: { ...at, thread: parentThread }, ref }, { at, ref }, clock.now());
}

/** The fork knows of its prompt, its tools and its cost what the session knew that it was made from. */
function adoptSession(
  { services, turn, key }: AttemptContext,
  { parentThread }: SplitFacts,
  { ref, generation, parentRef }: NonNullable<SplitSeed['session']>,
): void {
  const { db, kv, clock } = services;
  const { agentId, thread, engine } = key;
  const sessions = new EngineSessionStore(db);
  const parent = sessions.get(agentId, parentThread, engine);
  const known = parent?.ref === parentRef ? parent : undefined;
  db.tx(() => {
    sessions.save({
      agentId,
      conversationId: thread,
      engine,
      ref,
      generation,
      accountId: turn.route.account.id,
      cursorSeq: 0,
      contextTokens: known?.contextTokens,
      model: turn.route.modelId,
      promptKey: known?.promptKey,
      mode: known?.mode,
      updatedAt: clock.now(),
    });
    if (!known) return;
    const from = { at: { ...key, thread: parentThread }, ref: parentRef, promptKey: known.promptKey };
    copySessionRecords(kv, from, { at: key, ref }, clock.now());
    if (known.costTotal) sessions.setCostTotal(agentId, thread, engine, { ref, usd: known.costTotal.usd });
  });
}
