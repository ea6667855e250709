import type { RuntimeEvents } from '../../../../common/events.ts';
import { isPlainObject } from '../../../../common/json.ts';
import type { CallerScope } from '../../../../common/rpc.ts';

type Topic<Data> = 'chats' | 'tasks' | 'org' | 'providers' | ((data: Data) => string);

const ofChat = ({ conversationId }: { conversationId: string }) => `chat:${conversationId}`;
const ofRuns = ({ agentId }: { agentId: string }) => `runs:${agentId}`;
const ofBrowser = ({ agentId }: { agentId: string }) => `browser:${agentId}`;

/** Every other event belongs to "system". */
const topics: { [Name in keyof RuntimeEvents]?: Topic<RuntimeEvents[Name]> } = {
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
  'usage.updated': 'providers',
  'models.updated': 'providers',
};

export function topicOf(event: string, data: unknown): string {
  const topic = (topics as Record<string, Topic<unknown>>)[event] ?? 'system';
  return typeof topic === 'string' ? topic : topic(data);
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
