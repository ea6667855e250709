import type { EventName, RuntimeEvents } from '../../../../common/events.ts';
import { isPlainObject } from '../../../../common/json.ts';
import type { CallerScope } from '../../../../common/rpc.ts';

/** With "+http", the owner's phones hear of it on a plain line, too, as they do of chats, tasks and the organisation. */
type Topic<Data> =
  'chats' | 'tasks' | 'org' | `${'providers' | 'system'}${'' | '+http'}` | typeof nobody | ((data: Data) => string);

const nobody = '';
const ofChat = ({ conversationId }: { conversationId: string }) => `chat:${conversationId}`;
const ofRuns = ({ agentId }: { agentId: string }) => `runs:${agentId}`;
const ofBrowser = ({ agentId }: { agentId: string }) => `browser:${agentId}`;

/** Who hears of an event: pages that follow its topic. */
const topics = {
  'message.created': ofChat,
  'message.updated': ofChat,
  'message.removed': (line) => (line.withChat ? '' : ofChat(line)),
  'external.mention': ofChat,
  'notes.updated': ofChat,
  'calls.state': ofChat,

  'media.upserted': ({ conversationId }) => (conversationId ? ofChat({ conversationId }) : 'chats'),

  'conversation.upserted': 'chats',
  'conversation.removed': 'chats',
  'draft.replaced': 'chats',
  'block.state': 'chats',
  'bridge.upserted': 'chats',
  'calls.live': 'chats',
  'calls.voiceControl': 'chats',
  'calls.look': 'chats',

  'task.upserted': 'tasks',
  'task.removed': 'tasks',
  'schedule.upserted': 'tasks',
  'schedule.removed': 'tasks',
  'calendar.upserted': 'tasks',
  'calendar.removed': 'tasks',

  'agent.upserted': 'org',
  'agent.removed': 'org',
  'agent.activity': 'org',
  'space.upserted': 'org',
  'person.upserted': 'org',
  'person.removed': 'org',
  'run.item': 'org',

  'run.upserted': ofRuns,
  'split.upserted': ofRuns,

  'browser.view': ofBrowser,
  'browser.frame': ofBrowser,

  'account.upserted': 'providers',
  'account.removed': 'providers',
  'account.sign_in_failed': 'providers',
  'usage.updated': 'providers+http',
  'models.updated': 'providers+http',

  'settings.updated': 'system+http',
  'securityTexts.changed': 'system+http',
  'theme.updated': 'system+http',
  'secrets.changed': 'system',
  'pages.updated': 'system',
  'numbers.changed': 'system',
  'ids.moved': 'system',
  'sync.seen': 'system+http',
  'remote.updated': 'system',
  'device.upserted': 'system',
  'agentCore.changed': 'system+http',
  'skills.changed': 'system+http',
  'modes.changed': 'system+http',
  'people.piles': 'system+http',
  'person.notice': 'system',
  'external.revoked': 'system',
  'calls.signal': 'system',
  'knowledge.upserted': 'system+http',
  'knowledge.removed': 'system+http',
  'knowledge.sharing': 'system+http',
  'voice.pull': 'system',
  'calendar.sources': 'system+http',
  'work.state': 'system+http',
  'computer.activity': 'system+http',
  'apps.changed': 'system',
  'apps.problems': 'system',
  'tabs.changed': 'system+http',
  'tabs.position': 'system+http',
  'browser.sessions': 'system',
  'pointers.changed': 'system',
  'update.state': 'system+http',
  'relay.updated': 'system',
  'pwa.updated': 'system',
  notify: 'system+http',
  'phoneUse.attached': nobody,
  'phoneUse.request': nobody,
  'phoneUse.reply': nobody,
} satisfies { [Name in EventName]: Topic<RuntimeEvents[Name]> };

/** Of chats, tasks and the organisation, colleagues may hear, too: `colleague-events.ts` decides of each. */
export type CompanyEvent = {
  [Name in EventName]: (typeof topics)[Name] extends 'chats' | 'tasks' | 'org'
    ? Name
    : (typeof topics)[Name] extends string | typeof ofRuns
      ? never
      : Name;
}[EventName];

export function topicOf(event: string, data: unknown): string {
  const topic = (topics as Record<string, Topic<unknown>>)[event] ?? nobody;
  return typeof topic === 'string' ? topic.replace('+http', '') : topic(data);
}

/** Of the topics "providers" and "system", not all may. */
export function mayCrossPlainHttp(event: string): boolean {
  const topic: unknown = topics[event as EventName];
  return topic !== 'providers' && topic !== 'system';
}

export function isTopic(value: unknown): value is string {
  return (
    typeof value === 'string' && /^(chats|tasks|org|providers|system|(chat|runs|browser):[\w.:@-]{1,128})$/.test(value)
  );
}

/** Colleagues have rules of their own, and hear nothing by these. */
export function topicVisibleTo(scope: CallerScope, topic: string): boolean {
  if (scope.kind === 'external') return topic === `chat:${scope.conversationId}`;
  if (scope.kind === 'device') return scope.secure === true || !topic.startsWith('browser:');
  return scope.kind === 'owner';
}

/** A text field of an event's data; empty when there is none. */
export function textIn(data: unknown, key: string): string {
  const value = isPlainObject(data) ? data[key] : undefined;
  return typeof value === 'string' ? value : '';
}
