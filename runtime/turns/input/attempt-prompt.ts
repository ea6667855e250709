import { SerialQueue } from '../../../common/serial-queue.ts';
import { inTurns, type Turns } from '../../../machine/in-turns.ts';
import { keepsForOwner } from '../../memory/colleagues/colleague-memory.ts';
import type { Prompt } from '../../prompts/sections/prompt.ts';
import { othersFolder } from '../../security/gate/others-files.ts';
import type { Services } from '../../services.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { hearersText } from '../answer/words-place.ts';
import { TurnReader } from '../reader/turn-reader.ts';
import type { Turn } from '../run/turn.ts';

const prompts = new SerialQueue();

/** In short steps. Agents that wake together begin in their order, and none waits behind them for whom a person waits. */
export function writePrompt(services: Services, turn: Turn, direct: readonly string[]): Promise<Prompt> {
  const write = () => inTurns(attemptPrompt(services, turn, direct), turn.isAwaited);
  return turn.isAwaited ? write() : prompts.run(write);
}

/** The system prompt of an attempt on the turn's route. `direct` names the tools that the model is offered. */
export function* attemptPrompt(services: Services, turn: Turn, direct: readonly string[]): Turns<Prompt> {
  const { runId, thread, work, route } = turn;
  const { agent, split } = work;
  const colleagues = colleagueView(services, runId);
  const hearers = split ? undefined : hearersText(services, turn);
  yield;
  return yield* services.prompts.inSections({
    agent,
    mode: services.modes.get(agent.mode),
    route,
    // A part works for the chat and the task of its origin.
    conversationId: work.conversationId ?? split?.parentConversationId,
    taskId: work.taskId ?? split?.parentTaskId,
    thread,
    runId,
    newFiles: colleagues && othersFolder(services, colleagues.people),
    reader: new TurnReader(services, agent.id, runId),
    withoutNotes: colleagues && keepsForOwner(services, colleagues),
    hearers,
    direct,
  });
}
