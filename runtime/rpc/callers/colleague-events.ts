import { throwNotFound } from '../../../common/errors.ts';
import type { EventName, RuntimeEvents } from '../../../common/events.ts';
import { parseSurface } from '../../../common/pointer/surface.ts';
import type { LiveActivity } from '../../../common/records/activity.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Person } from '../../../common/records/person.ts';
import type { Task } from '../../../common/records/task.ts';
import type { ColleagueScope, RpcEvent } from '../../../common/rpc.ts';
import { rootTaskId } from '../../../common/tasks/task-state.ts';
import { seesAgentTab } from '../../pane/shown-page.ts';
import { type CompanyEvent, textIn } from '../../server/rpc/events/topics.ts';
import type { Services } from '../../services.ts';
import { activityForColleague } from '../../visibility/activity-for-colleague.ts';
import { colleagueChatAccess, colleagueReadsAt } from '../../visibility/chat-access.ts';
import { colleagueSideTabs } from '../../visibility/colleague-side-tabs.ts';
import { messageForColleague } from '../../visibility/lines-for-others.ts';
import { personForColleague } from '../../visibility/person-for-colleague.ts';
import { colleagueCanSeeTask } from '../../visibility/readable-tasks.ts';
import { taskForColleague } from '../../visibility/task-for-colleague.ts';
import {
  agentForColleague,
  agentsVisibleTo,
  spaceForColleague,
  spacesOfPerson,
} from '../../visibility/visible-agents.ts';
import { callForColleague, callsForColleague } from '../calls/call-for-colleague.ts';
import { colleagueChatView } from './chat-caller.ts';

const openTopics = ['chats', 'tasks', 'org', 'system'];

/** A colleague's connection ends when this changes. */
export function rightsFingerprint(colleague: Person | undefined): string {
  if (!colleague) return '';
  const { spaces, startChats, assignAgents } = colleague.scopes;
  return JSON.stringify([
    Array.isArray(spaces) ? spaces.toSorted() : spaces,
    startChats,
    assignAgents,
    colleague.role === 'ceo',
  ]);
}

export function colleagueMayHearTopic({ db }: Services, { personId }: ColleagueScope, topic: string): boolean {
  const chatId = /^chat:(.+)$/.exec(topic)?.[1];
  return chatId ? colleagueChatAccess(db, personId, chatId) !== undefined : openTopics.includes(topic);
}

interface EventData extends Omit<RuntimeEvents, 'agent.activity'> {
  'agent.activity': { active?: LiveActivity[] };
  'task.removed': { id: string };
}

interface EventRule<Data> {
  /** Without it, everybody who may hear the event's topic gets the event. */
  reaches?(services: Services, colleague: Person, data: Data): boolean;
  /** Without it, the data goes out as it is. */
  shown?(services: Services, colleague: Person, data: Data): unknown;
}

const lineRule: EventRule<Message> = {
  reaches: ({ db }, { id }, { conversationId, createdAt }) => colleagueReadsAt(db, id, conversationId, createdAt),
  shown: (services, { id }, line) => messageForColleague(services, id, line),
};

/** Of the other events, whatever is not listed never reaches a colleague. */
const rules: { [Name in CompanyEvent]: EventRule<EventData[Name]> | 'never' } & {
  [Name in Exclude<EventName, CompanyEvent>]?: EventRule<EventData[Name]>;
} = {
  'conversation.upserted': {
    reaches: ({ db }, { id }, chat) => colleagueChatAccess(db, id, chat.id) !== undefined,
    shown: (services, colleague, chat) => colleagueChatView(services, colleague).summary(chat),
  },
  'conversation.removed': {},

  'message.created': lineRule,
  'message.updated': lineRule,
  'message.removed': {},
  'notes.updated': {},

  'calls.live': {
    shown({ db }, { id }, { calls }) {
      return { calls: callsForColleague(calls, (chatId) => colleagueChatAccess(db, id, chatId) !== undefined) };
    },
  },
  'calls.state': {
    shown(services, colleague, state) {
      const { reads, view } = colleagueChatView(services, colleague);
      return callForColleague(state, reads(state.conversationId), view);
    },
  },

  'task.upserted': {
    reaches: ({ db }, { id }, task) => colleagueCanSeeTask(db, id, task),
    shown: (services, { id }, task) => taskForColleague(services, id, task),
  },
  'task.removed': {},

  'agent.upserted': {
    reaches: ({ db }, colleague, agent) => agentsVisibleTo(db, colleague)(agent),
    shown: (_, { id, role }, agent) => agentForColleague(id, agent, role === 'ceo'),
  },
  'agent.removed': {},
  'agent.activity': {
    shown: (services, { id }, { active = [] }) => ({ active: activityForColleague(services, id, active) }),
  },
  'space.upserted': {
    reaches: ({ db }, colleague, space) => spacesOfPerson(db, colleague)(space.id),
    shown: (_, __, space) => spaceForColleague(space),
  },
  'person.upserted': { shown: (_, { id, role }, changed) => personForColleague(id, changed, role === 'ceo') },
  'person.removed': {},

  'tabs.changed': { shown: (services, { id }, tabs) => colleagueSideTabs(services, id, tabs) },
  'pointers.changed': {
    reaches(services, { id }, { surface }) {
      const place = parseSurface(surface);
      if (place?.kind === 'agent') return seesAgentTab(services, id, { agentId: place.id, tab: place.tab });
      return place?.kind === 'chat' && colleagueChatAccess(services.db, id, place.id) !== undefined;
    },
  },
  'agentCore.changed': { reaches: (_, { role }) => role === 'ceo' },

  'draft.replaced': 'never',
  'block.state': 'never',
  'external.mention': 'never',
  'bridge.upserted': 'never',
  'media.upserted': 'never',
  'calls.voiceControl': 'never',
  'calls.look': 'never',
  'schedule.upserted': 'never',
  'schedule.removed': 'never',
  'calendar.upserted': 'never',
  'calendar.removed': 'never',
  'run.item': 'never',
};

/** Decided for each event anew: a subscription outlives the membership it was made with. */
export function eventVisibleToColleague(
  services: Services,
  scope: ColleagueScope,
  topic: string,
  event: string,
  data: unknown,
): boolean {
  const rule = ruleOf(event);
  const colleague = rule && services.people.repo.get(scope.personId);
  if (!colleague || colleague.status === 'revoked' || !colleagueMayHearTopic(services, scope, topic)) return false;
  return rule.reaches?.(services, colleague, data) ?? true;
}

/** Only for an event that is visible to the colleague. */
export function eventDataForColleague(
  services: Services,
  { personId }: ColleagueScope,
  event: string,
  data: unknown,
): unknown {
  const shown = ruleOf(event)?.shown;
  return shown
    ? shown(services, services.people.repo.get(personId) ?? throwNotFound('Person', { personId }), data)
    : data;
}

function ruleOf(event: string): EventRule<unknown> | undefined {
  const rule = (rules as Partial<Record<string, EventRule<unknown> | 'never'>>)[event];
  return rule === 'never' ? undefined : rule;
}

/** To somebody who has left it, a chat is gone, and so is a task that was taken back from them, with its quest. */
export function leftChatFrame(
  { chats }: Services,
  { personId }: ColleagueScope,
  event: string,
  data: unknown,
): RpcEvent | undefined {
  const id = textIn(data, 'id');
  const hasLeft = (chatId: string) => chats.conversationStore.member(chatId, personId)?.leftAt !== undefined;
  if (event === 'conversation.upserted' && hasLeft(id)) return { event: 'conversation.removed', data: { id } };
  if (event !== 'task.upserted') return undefined;
  const task = data as Task;
  const isGone = task.ledger.had?.includes(personId) || hasLeft(rootTaskId(task));
  return isGone ? { event: 'task.removed', data: { id } } : undefined;
}
