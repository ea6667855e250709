import { attempt } from '../../../common/attempt.ts';
import { isByPersonLike } from '../../../common/chats/line-rules.ts';
import type { Message } from '../../../common/records/message.ts';
import { guarded } from '../../../machine/log/log.ts';
import { addressedSeqs } from '../../org/delivery/addressed-marks.ts';
import type { Services } from '../../services.ts';
import { type DueWork, dueWork, remindedTaskIds } from '../../tasks/store/work-queries.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import { lastingWords, nobodysWords, type WhoseWords } from '../../visibility/whose-words.ts';
import { wordsOfLine } from '../input/words-of.ts';
import { isCheckIn } from './check-in-wake.ts';

export type OpenLoop =
  { kind: 'line'; chatId: string; who: string; wokenBy: WhoseWords } | { kind: 'task'; id: string; title: string };

/** The open tasks of these agents that have nothing set to bring their agent back. `waiting`: their waiting wakes. */
export function openWork(services: Services, agentIds: readonly string[], waiting?: readonly Wake[]): DueWork[] {
  const read = () => {
    const due = dueWork(services.db, agentIds, services.clock.now());
    if (due.length === 0) return [];
    const reminded = remindedTaskIds(
      services.db,
      due.flatMap(({ familyIds }) => familyIds),
    );
    // Read at once for all agents, since this runs whenever a turn starts or ends.
    const wakes = (waiting ?? services.wakes.waiting(agentIds)).filter((wake) => !isCheckIn(wake));
    const woken = new Set(wakes.map(({ agentId, taskId }) => `${agentId} ${taskId}`));
    return due.filter(
      ({ agentId, familyIds }) => !familyIds.some((id) => reminded.has(id) || woken.has(`${agentId} ${id}`)),
    );
  };
  return guarded(services.log, 'open work not read', read, { agentId: agentIds.join() }) ?? [];
}

export function openLoops(services: Services, agentId: string, unansweredChatId?: string): OpenLoop[] {
  const tasks = openWork(services, [agentId]).map(({ id, title }): OpenLoop => ({ kind: 'task', id, title }));
  if (!unansweredChatId) return tasks;
  const line = attempt(() => lastAsked(services, agentId, unansweredChatId));
  const who = (line && memberDisplayName(services, line.authorId)) ?? 'Someone';
  const wokenBy = line ? lastingWords(wordsOfLine(services, line)) : nobodysWords;
  return [{ kind: 'line', chatId: unansweredChatId, who, wokenBy }, ...tasks];
}

/** What others have said since was no question to the agent. */
function lastAsked(services: Services, agentId: string, chatId: string): Message | undefined {
  const lines = services.chats.messages(chatId).filter(isByPersonLike);
  const addressed = addressedSeqs(services, agentId, chatId);
  return lines.findLast(({ seq }) => addressed.has(seq)) ?? lines.at(-1);
}
