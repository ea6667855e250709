import type { SplitFacts } from '../../../common/records/split-facts.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { Engine } from '../../engines/contract/engine.ts';
import type { EngineEvent } from '../../engines/contract/engine-event.ts';
import type { EngineRequest, EngineResult, InputItem } from '../../engines/contract/engine-request.ts';
import { liveBlock } from '../../engines/shared/input-parts.ts';
import type { Prompt } from '../../prompts/sections/prompt.ts';
import type { Services } from '../../services.ts';
import { seedPart } from '../../splits/seeding/seed-part.ts';
import type { SplitSeed } from '../../splits/split-seed.ts';
import { EngineSessionStore } from '../../storage/runs/engine-session-store.ts';
import { toolOffer } from '../../tools/offer/tool-offer.ts';
import { writePrompt } from '../input/attempt-prompt.ts';
import { isLive, liveRef } from '../ledger/context-item.ts';
import { shownTokens } from '../ledger/history/as-shown.ts';
import { pastMessages } from '../ledger/history/past-messages.ts';
import { AttemptRecord } from '../ledger/record/attempt-record.ts';
import { inputPieces, type Piece } from '../ledger/record/input-pieces.ts';
import { turnFolder } from '../presence/work-folder.ts';
import type { Turn } from '../run/turn.ts';
import type { AttemptContext } from './attempt-context.ts';
import { applyMarks, foldToFit, historyRoom, learnFromOverflow, renewOffer } from './context-room.ts';
import { openKeptSession } from './open-kept-session.ts';
import { volatileChanges, withToldLacks } from './prompt-changes.ts';
import { shownToRecurring } from './recurring-turn.ts';
import { cutRunsOf, dropUnanswered, unrecordedInput } from './repeated-input.ts';
import {
  copySessionRecords,
  historyKey,
  readMissed,
  readVolatileSent,
  saveMissed,
  saveVolatileSent,
} from './session-records.ts';

/** One attempt's place in the agent's ongoing context. */
export interface AttemptSession {
  /** The prompt, the tools and the input, with as much of the history as this engine has to be given. */
  request: Pick<EngineRequest, 'system' | 'tools' | 'input' | 'session' | 'trace' | 'history' | 'onStep'>;
  /** The tools to serve over MCP. */
  hub: string[];
  /** Hears every event of the engine, after the journal. */
  onEvent(event: EngineEvent): void;
  /**
   * Keeps what the attempt leaves, however it ended. Gives the result with the cost of this attempt alone, where the
   * engine reports the session's running sum. `again` asks for one more attempt on the same route.
   */
  close(result: EngineResult, toolCalls: number): { result: EngineResult; again?: boolean };
}

/** `input` is what is new in this turn; what came before it is the engine's own session, or else the ledger. */
export async function openSession(
  services: Services,
  turn: Turn,
  engine: Engine,
  input: InputItem[],
): Promise<AttemptSession> {
  const { runId, work, route } = turn;
  const { agent } = work;
  const store = services.ledger.store(agent.id, turn.thread);
  const record = new AttemptRecord(services, store, { runId, origin: { engine: engine.id, model: route.modelId } });
  const offer = toolOffer(services, { agent, mode: agent.mode }, engine.caps);
  const context: AttemptContext = {
    services,
    turn,
    engine,
    store,
    record,
    key: { agentId: agent.id, thread: store.thread, engine: engine.id },
    offer,
    prompt: await promptOfNow(services, turn, offer.names),
    input: input.map((item) => ({ item, pieces: inputPieces(services, item) })),
  };
  if (work.split) await seedThread(context);
  dropUnanswered(context);
  const session = await (engine.caps.sessions ? openKeptSession(context) : openHistory(context));
  // What the engine does with a long history is as much again.
  await nextRound(turn.isAwaited);
  return {
    ...session,
    onEvent(event) {
      record.event(event);
      session.onEvent(event);
    },
    close(ended, toolCalls) {
      // Only the person's stop leaves in the chat what was being written.
      record.close(ended, { keepsWords: turn.stopped !== undefined });
      const { result, again } = session.close(ended, toolCalls);
      if (ended.stop === 'interrupted') leaveToOthers(context);
      return { result, again: learnFromOverflow(context, ended) || again };
    },
  };
}

/** Its sections quote lines and notes: one that was written while something was deleted or forgotten is written anew. */
async function promptOfNow(services: Services, turn: Turn, direct: readonly string[]): Promise<Prompt> {
  const { ledger } = services;
  const { deletions } = ledger;
  const prompt = await writePrompt(services, turn, direct);
  // The prompt has taken its time, and the history may take as long.
  await nextRound(turn.isAwaited);
  await ledger.forgotten();
  return ledger.deletions > deletions && !turn.signal.aborted ? promptOfNow(services, turn, direct) : prompt;
}

/** Gives the thread of a part what the part begins with. One that has begun already goes on from there. */
async function seedThread(context: AttemptContext): Promise<void> {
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

/** The copied history ends on the sections that its origin was last told, so only what differs from them is news. */
function copyLiveRecord({ services: { kv, clock }, store, key }: AttemptContext, { parentThread }: SplitFacts): void {
  const ref = store.shown().findLast(isLive)?.itemId;
  const at = { ...key, engine: historyKey };
  if (ref) copySessionRecords(kv, { at: { ...at, thread: parentThread }, ref }, { at, ref }, clock.now());
}

/**
 * For an engine that keeps nothing, the ledger is the session: the request is the last one, the model's answer, and
 * what is new. The earlier volatile sections stay in it, so only those that changed are sent.
 */
async function openHistory(context: AttemptContext): Promise<AttemptSession> {
  const { services, store, record } = context;
  const { kv, ledger, clock } = services;
  const room = historyRoom(context);
  let isNew = applyMarks(context);
  let entries = await ledger.readEntries(store);
  const isFull = shownTokens(entries) > room;
  if (isFull) {
    await foldToFit(context, room);
    isNew = applyMarks(context) || isNew;
  }
  if (isNew) await renewOffer(context);
  // What was deleted meanwhile must not come back either.
  if (isFull || isNew) entries = await ledger.readEntries(store);
  const { prompt, offer } = context;
  const part = shownToRecurring(context, entries);

  // The record of what was sent holds as long as its last block is there.
  const key = { ...context.key, engine: historyKey };
  const told = readVolatileSent(kv, key, entries.findLast(isLive)?.itemId);
  const { text: volatile, sections } = volatileChanges(withToldLacks(context, told?.sections), told?.sections);
  const live: Piece[] = volatile ? [{ kind: 'message', text: liveBlock(volatile), ref: liveRef }] : [];
  const input = unrecordedInput(context, cutRunsOf(context.turn));
  const block = record.open([...live, ...input.flatMap(({ pieces }) => pieces)]).find(isLive);
  if (block) saveVolatileSent(kv, key, block.itemId, { sections }, clock.now());

  return {
    request: {
      system: { stable: prompt.stable, volatile: part ? volatileChanges(prompt.sections).text : volatile },
      tools: offer.native,
      history: pastMessages(part ?? entries, offer.native, part !== undefined || store.head().folded),
      input: input.map(({ item }) => item),
      onStep: (text, kept) => record.step(text, kept),
    },
    hub: offer.hub,
    onEvent: () => {},
    close: (result) => ({ result }),
  };
}

/** The agent's sessions at other engines lack a turn that was stopped, and only work of the agent's own renews them. */
function leaveToOthers({ services: { db, kv, clock }, key, record: { from } }: AttemptContext): void {
  for (const { engine, ref } of new EngineSessionStore(db).ofThread(key.agentId, key.thread)) {
    const other = { ...key, engine };
    if (engine === key.engine || readMissed(kv, other, ref) !== undefined) continue;
    saveMissed(kv, other, ref, from, clock.now());
  }
}
