import { humanId, isHumanId, isPersonId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import { readSeqOf } from '../../org/agent-texts/unread.ts';
import type { Services } from '../../services.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import type { TurnWork } from '../dispatch/claim-work.ts';

const linesLookedAt = 200;

export interface Speakers {
  /** A person is among them. */
  person: boolean;
  /** The colleagues who spoke, or for whom an agent did. */
  colleagues: string[];
}

/** Once the owner speaks, what agents wrote for a colleague binds nobody. */
export function speakersOf(services: Services, agentId: string, lines: readonly Message[]): Speakers {
  const said = lines.filter(({ authorId, kind }) => authorId !== agentId && kind !== 'status');
  const people = said.map(({ authorId }) => authorId).filter(isHumanId);
  const runIds = said.flatMap(({ runId }) => runId ?? []);
  const passedOn = people.includes(humanId) ? [] : colleaguesBehind(services, ...runIds);
  const colleagues = [...new Set([...people.filter(isPersonId), ...passedOn])].sort();
  return { person: people.length > 0, colleagues };
}

/**
 * The colleagues whom a turn is for, by the lines of its chat after `afterSeq`. Without new words of a person it follows
 * who gave its task, or spoke last.
 */
export function colleaguesOfTurn(services: Services, work: TurnWork, afterSeq?: number): string[] {
  const { agent, split, taskId, conversationId: chatId } = work;
  if (split) return colleaguesBehind(services, split.parentRunId);
  const said = chatId
    ? services.chats.messages(chatId, {
        afterSeq: afterSeq ?? readSeqOf(services, agent.id, chatId),
        limit: linesLookedAt,
      })
    : [];
  const { person, colleagues } = speakersOf(services, agent.id, said);
  if (person) return colleagues;
  const task = taskId ? services.tasks.repo.get(taskId) : undefined;
  const giver = task && (task.assignedBy ?? task.createdBy);
  const lastPerson = () =>
    chatId
      ? services.chats
          .messages(chatId, { limit: 50 })
          .findLast(({ authorId, kind }) => isHumanId(authorId) && kind !== 'status' && authorId !== agent.id)?.authorId
      : undefined;
  return [...colleagues, giver ?? lastPerson()].filter((id) => id !== undefined).filter(isPersonId);
}

/** Words for one turn are no words for another that sees more, or less. */
export function belongToTurn(services: Services, runId: string, { person, colleagues }: Speakers): boolean {
  const people = colleaguesBehind(services, runId);
  if (!person && colleagues.length === 0) return true;
  return colleagues.length === people.length && colleagues.every((id) => people.includes(id));
}
