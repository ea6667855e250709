import { nextRound } from '../../../machine/next-round.ts';
import type { Engine } from '../../engines/contract/engine.ts';
import type { EngineEvent } from '../../engines/contract/engine-event.ts';
import type { EngineRequest, EngineResult, InputItem } from '../../engines/contract/engine-request.ts';
import type { Prompt } from '../../prompts/sections/prompt.ts';
import type { Services } from '../../services.ts';
import { EngineSessionStore } from '../../storage/runs/engine-session-store.ts';
import { toolOffer } from '../../tools/offer/tool-offer.ts';
import { writePrompt } from '../input/attempt-prompt.ts';
import { AttemptRecord } from '../ledger/record/attempt-record.ts';
import { inputPieces } from '../ledger/record/input-pieces.ts';
import type { Turn } from '../run/turn.ts';
import type { AttemptContext } from './attempt-context.ts';
import { learnFromOverflow } from './context-room.ts';
import { openHistory } from './open-history.ts';
import { openKeptSession } from './open-kept-session.ts';
import { dropUnanswered } from './repeated-input.ts';
import { seedThread } from './seed-thread.ts';
import { readMissed, saveMissed } from './session-records.ts';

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
      record.close(ended, { keepsWords: turn.stopKind === 'human' });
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

/** The agent's sessions at other engines lack a turn that was stopped, and only work of the agent's own renews them. */
function leaveToOthers({ services: { db, kv, clock }, key, record: { from } }: AttemptContext): void {
  for (const { engine, ref } of new EngineSessionStore(db).ofThread(key.agentId, key.thread)) {
    const other = { ...key, engine };
    if (engine === key.engine || readMissed(kv, other, ref) !== undefined) continue;
    saveMissed(kv, other, ref, from, clock.now());
  }
}
