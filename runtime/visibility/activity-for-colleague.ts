import { humanId } from '../../common/ids.ts';
import type { LiveActivity } from '../../common/records/activity.ts';
import { assigneeOf } from '../../common/tasks/task-state.ts';
import type { Services } from '../services.ts';
import { chatsOfPerson } from '../storage/people-store.ts';
import { ceoSeesChat } from './ceo-chats.ts';
import { colleaguesBehind } from './colleague-turn.ts';
import { idForColleague } from './ids-for-colleague.ts';
import { toldTo } from './told.ts';
import { agentsVisibleTo } from './visible-agents.ts';

type SplitFacts = NonNullable<LiveActivity['split']>;

const always = { behind: 'all', other: 'all' } as const;
const whenTheirs = { behind: 'all', other: 'none' } as const;
const inForm = { behind: 'form', other: 'form' } as const;
const never = { behind: 'none', other: 'none' } as const;

/** What a colleague learns of work in a chat that they read: work for them (`behind`), and all other. */
const workTells = {
  agentId: always,
  runId: always,
  startedAt: always,
  conversationId: inForm,
  chats: inForm,
  heard: inForm,
  taskId: whenTheirs,
  origin: whenTheirs,
  note: { behind: 'all', other: 'form' },
  step: whenTheirs,
  waitsOn: never,
  waitsFor: inForm,
  engine: always,
  model: always,
  modelName: always,
  effort: always,
  temperature: always,
  temperatureSent: always,
  split: inForm,
  background: always,
  deviceId: always,
  ofCompany: always,
} as const satisfies Record<keyof LiveActivity, object>;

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
    const agent = agents.get(agentId);
    if (!agent || !seesAgent(agent)) return [];
    const chats = [...new Set([entry.chats ?? [], conversationId ?? []].flat())].filter(seesChat);
    if (chats.length === 0) return split ? [] : { agentId, runId, startedAt, note: '' };
    const todo = waitsOn ? tasks.repo.get(waitsOn) : undefined;
    const forms = {
      chats,
      heard: entry.heard && Object.fromEntries(Object.entries(entry.heard).filter(([chatId]) => seesChat(chatId))),
      conversationId: chats.find((chatId) => chatId === conversationId),
      waitsFor: waitsOn && idForColleague(personId, todo ? assigneeOf(todo) : humanId),
    };
    return colleaguesBehind(services, runId).includes(personId)
      ? toldTo('behind', entry, workTells, { ...forms, split })
      : toldTo('other', entry, workTells, { ...forms, split: split && untitled(split), note: '' });
  });
}

function untitled({ id, groupId, idx, of, parentRunId }: SplitFacts): SplitFacts {
  return { id, groupId, idx, of, parentRunId, title: '' };
}
