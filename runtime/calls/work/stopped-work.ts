import type { LiveActivity } from '../../../common/records/activity.ts';
import type { CallStoppedWork } from '../../../common/records/call.ts';
import { hasEnded } from '../../../common/records/split.ts';
import type { Services } from '../../services.ts';
import { wordsOfTurn } from '../../turns/input/words-of.ts';
import { stopChatWork } from '../../turns/stop-chat-work.ts';
import { joinedWords, lastingWords, nobodysWords, storedWords, type WhoseWords } from '../../visibility/whose-words.ts';

export function chatOfTurn({ conversationId, chats }: LiveActivity): string | undefined {
  return conversationId ?? chats?.[0];
}

/** Adds a running turn to what was stopped of its agent so far, whose first chat and task stay. */
export function withTurn(
  services: Services,
  turn: LiveActivity,
  known: CallStoppedWork | undefined,
  doing: string,
): CallStoppedWork {
  const { agentId, runId, split } = turn;
  const conversationId = chatOfTurn(turn);
  const groups = conversationId ? services.splits.list({ agentId, conversationId, active: true }) : [];
  const parts = groups.flatMap(({ splits }) => splits.filter((part) => !hasEnded(part)).map(({ title }) => title));
  const taskId = turn.taskId ?? groups.find(({ id }) => id === split?.groupId)?.taskId;
  const place = known?.ran ? known : { conversationId, taskId };
  const words = wordsOfTurn(services, runId);
  return {
    agentId,
    conversationId: place.conversationId,
    taskId: place.taskId,
    ran: true,
    parts: [...new Set([...(known?.parts ?? []), ...parts])],
    doing: known?.doing || doing,
    // It goes on later, and perhaps on another PC.
    wokenBy: lastingWords(known ? joinedWords(wordsOfWork(known), words) : words),
  };
}

export function wordsOfWork({ wokenBy }: CallStoppedWork): WhoseWords {
  return storedWords(wokenBy) ?? nobodysWords;
}

/** Ends once the turn has. */
export async function stopTurn(services: Services, turn: LiveActivity, by: string): Promise<void> {
  const chatId = chatOfTurn(turn);
  if (chatId) await stopChatWork(services, chatId, turn.agentId, by, true);
  else await services.turns.cancelRun(turn.runId, { by, at: services.clock.now(), kind: 'turn' });
}
