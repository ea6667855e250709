import { eachField } from '../../common/columns.ts';
import { humanId } from '../../common/ids.ts';
import type { LiveActivity } from '../../common/records/activity.ts';
import { assigneeOf } from '../../common/tasks/task-state.ts';
import type { Services } from '../services.ts';
import { chatsOfPerson } from '../storage/people-store.ts';
import { ceoSeesChat } from './ceo-chats.ts';
import { colleaguesBehind } from './colleague-turn.ts';
import { idForColleague } from './ids-for-colleague.ts';
import { agentsVisibleTo } from './visible-agents.ts';

/**
 * Of work in chats that are closed to them, a colleague learns only that the agent is busy. Of all other work, they learn what it
 * does where it is for them, and whose answer it waits for, but not the question.
 */
export function activityForColleague(
  services: Pick<Services, 'db' | 'agents' | 'people' | 'runs' | 'tasks'>,
  personId: string,
  entries: readonly LiveActivity[],
): LiveActivity[] {
  const { db, agents, people, tasks } = services;
  const colleague = people.repo.get(personId);
  if (!colleague) return [];
  const seesAgent = agentsVisibleTo(db, colleague);
  const ownChats = chatsOfPerson(db, personId);
  const seesChat = (chatId: string) => ownChats.has(chatId) || (colleague.role === 'ceo' && ceoSeesChat(db, chatId));

  return entries.flatMap((entry) => {
    const { agentId, runId, startedAt, conversationId, split, waitsOn } = entry;
    const { engine, model, modelName, effort, temperature, temperatureSent, background, deviceId, ofCompany } = entry;
    const agent = agents.get(agentId);
    if (!agent || !seesAgent(agent)) return [];
    const chats = [...new Set([entry.chats ?? [], conversationId ?? []].flat())].filter(seesChat);
    if (chats.length === 0) return split ? [] : { agentId, runId, startedAt, note: '' };
    const todo = waitsOn ? tasks.repo.get(waitsOn) : undefined;
    const isTheirs = colleaguesBehind(services, runId).includes(personId);
    const { note, step, taskId, origin } = isTheirs ? entry : { note: '' };
    return eachField({
      agentId,
      runId,
      startedAt,
      note,
      step,
      taskId,
      origin,
      split: split && (isTheirs ? split : { ...split, title: '' }),
      chats,
      conversationId: chats.find((chatId) => chatId === conversationId),
      waitsOn: undefined,
      waitsFor: waitsOn && idForColleague(personId, todo ? assigneeOf(todo) : humanId),
      engine,
      model,
      modelName,
      effort,
      temperature,
      temperatureSent,
      background,
      deviceId,
      ofCompany,
    });
  });
}
