import { isPlainObject } from '../../../../common/json.ts';
import type { CallerScope } from '../../../../common/rpc.ts';

const chatTopic = (data: unknown) => `chat:${textIn(data, 'conversationId')}`;

/** Every other event belongs to "system". */
const eventsByTopic: [topic: string | ((data: unknown) => string), events: string[]][] = [
  [chatTopic, ['message.created', 'message.updated', 'message.removed']],
  [chatTopic, ['external.mention', 'notes.updated', 'calls.state']],
  [(data) => (textIn(data, 'conversationId') ? chatTopic(data) : 'chats'), ['media.upserted']],
  ['chats', ['conversation.upserted', 'conversation.removed', 'bridge.upserted']],
  ['chats', ['calls.live', 'calls.voiceControl', 'calls.look']],
  ['tasks', ['task.upserted', 'task.removed', 'schedule.upserted', 'schedule.removed']],
  ['tasks', ['calendar.upserted', 'calendar.removed']],
  ['org', ['agent.upserted', 'agent.removed', 'agent.activity', 'space.upserted']],
  ['org', ['person.upserted', 'person.removed', 'run.item']],
  [(data) => `runs:${textIn(data, 'agentId')}`, ['run.upserted', 'split.upserted']],
  [(data) => `browser:${textIn(data, 'agentId')}`, ['browser.view', 'browser.frame']],
  ['providers', ['account.upserted', 'account.removed', 'account.sign_in_failed', 'usage.updated', 'models.updated']],
];

const topicByEvent = new Map(eventsByTopic.flatMap(([topic, events]) => events.map((event) => [event, topic])));

export function topicOf(event: string, data: unknown): string {
  const topic = topicByEvent.get(event) ?? 'system';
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
