import { throwNotFound } from '../../../common/errors.ts';
import type { RuntimeEvents } from '../../../common/events.ts';
import { parseSurface } from '../../../common/pointer/surface.ts';
import type { LiveActivity } from '../../../common/records/activity.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Person } from '../../../common/records/person.ts';
import type { PersonScope, RpcEvent } from '../../../common/rpc.ts';
import { textIn } from '../../server/rpc/events/topics.ts';
import type { Services } from '../../services.ts';
import { personChatAccess, personReadsAt } from '../../visibility/chat-access.ts';
import { messageForPerson } from '../../visibility/message-for-person.ts';
import { personRecordForPerson } from '../../visibility/person-record.ts';
import { personSideTabs } from '../../visibility/person-side-tabs.ts';
import { personCanSeeTask } from '../../visibility/readable-tasks.ts';
import { seesAgentBrowser } from '../../visibility/shared-agent-browser.ts';
import { taskForPerson } from '../../visibility/task-for-person.ts';
import { agentForColleague, agentsVisibleTo, spaceInPersonScopes } from '../../visibility/visible-agents.ts';
import { callForPerson, callsForPerson } from '../calls/call-for-person.ts';
import { activityForPerson } from './activity-for-person.ts';
import { personChatView } from './chat-caller.ts';

const openTopics = ['chats', 'tasks', 'org', 'system'];

/** A colleague's connection ends when this changes. */
export function rightsFingerprint(person: Person | undefined): string {
  if (!person) return '';
  const { spaces, startChats, assignAgents } = person.scopes;
  return JSON.stringify([
    spaces === 'all' ? spaces : spaces.toSorted(),
    startChats,
    assignAgents,
    person.role === 'ceo',
  ]);
}

export function personMayHearTopic({ db }: Services, { personId }: PersonScope, topic: string): boolean {
  const chatId = /^chat:(.+)$/.exec(topic)?.[1];
  return chatId ? personChatAccess(db, personId, chatId) !== undefined : openTopics.includes(topic);
}

interface EventData extends Omit<RuntimeEvents, 'agent.activity'> {
  'agent.activity': { active?: LiveActivity[] };
  'task.removed': { id: string };
}

interface EventRule<Data> {
  /** Without it, everybody who may hear the event's topic gets the event. */
  reaches?(services: Services, person: Person, data: Data): boolean;
  /** Without it, the data goes out as it is. */
  shown?(services: Services, person: Person, data: Data): unknown;
}

const lineRule: EventRule<Message> = {
  reaches: ({ db }, { id }, { conversationId, createdAt }) => personReadsAt(db, id, conversationId, createdAt),
  shown: (services, { id }, line) => messageForPerson(services, id, line),
};

/** Whatever is not listed never reaches a colleague. */
const rules: { [Name in keyof EventData]?: EventRule<EventData[Name]> } = {
  'conversation.upserted': {
    reaches: ({ db }, { id }, chat) => personChatAccess(db, id, chat.id) !== undefined,
    shown: (services, person, chat) => personChatView(services, person).summary(chat),
  },
  'conversation.removed': {},

  'message.created': lineRule,
  'message.updated': lineRule,
  'message.removed': {},
  'notes.updated': {},

  'calls.live': {
    shown({ db }, { id }, { calls }) {
      return { calls: callsForPerson(calls, (chatId) => personChatAccess(db, id, chatId) !== undefined) };
    },
  },
  'calls.state': {
    shown(services, person, state) {
      const { reads, view } = personChatView(services, person);
      return callForPerson(state, reads(state.conversationId).from, view);
    },
  },

  'task.upserted': {
    reaches: ({ db }, { id }, task) => personCanSeeTask(db, id, task),
    shown: (services, { id }, task) => taskForPerson(services, id, task),
  },
  'task.removed': {},

  'agent.upserted': {
    reaches: ({ db }, person, agent) => agentsVisibleTo(db, person)(agent),
    shown: (_, { id, role }, agent) => agentForColleague(id, agent, role === 'ceo'),
  },
  'agent.removed': {},
  'agent.activity': {
    shown: (services, { id }, { active = [] }) => ({ active: activityForPerson(services, id, active) }),
  },
  'space.upserted': { reaches: (_, person, space) => spaceInPersonScopes(person, space.id) },
  'person.upserted': { shown: (_, { id, role }, changed) => personRecordForPerson(id, changed, role === 'ceo') },
  'person.removed': {},

  'tabs.changed': { shown: ({ db }, { id }, tabs) => personSideTabs(db, id, tabs) },
  'pointers.changed': {
    reaches(services, { id }, { surface }) {
      const place = parseSurface(surface);
      if (place?.kind === 'agent') return seesAgentBrowser(services, id, place.id);
      return place?.kind === 'chat' && personChatAccess(services.db, id, place.id) !== undefined;
    },
  },
  'agentCore.changed': { reaches: (_, { role }) => role === 'ceo' },
};

const ruleByEvent = new Map<string, EventRule<unknown>>(Object.entries(rules));

/** Decided for each event anew: a subscription outlives the membership it was made with. */
export function eventVisibleToPerson(
  services: Services,
  scope: PersonScope,
  topic: string,
  event: string,
  data: unknown,
): boolean {
  const rule = ruleByEvent.get(event);
  const person = rule && services.people.repo.get(scope.personId);
  if (!person || person.status === 'revoked' || !personMayHearTopic(services, scope, topic)) return false;
  return rule.reaches?.(services, person, data) ?? true;
}

/** Only for an event that is visible to the colleague. */
export function eventDataForPerson(
  services: Services,
  { personId }: PersonScope,
  event: string,
  data: unknown,
): unknown {
  const shown = ruleByEvent.get(event)?.shown;
  return shown
    ? shown(services, services.people.repo.get(personId) ?? throwNotFound('Person', { personId }), data)
    : data;
}

/** To somebody who has left it, a chat is gone. */
export function leftChatFrame(
  { chats }: Services,
  { personId }: PersonScope,
  event: string,
  data: unknown,
): RpcEvent | undefined {
  const id = textIn(data, 'id');
  const hasLeft =
    event === 'conversation.upserted' && chats.conversationStore.member(id, personId)?.leftAt !== undefined;
  return hasLeft ? { event: 'conversation.removed', data: { id } } : undefined;
}
