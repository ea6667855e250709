import { OstrelError } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { isTopic, topicVisibleTo } from '../../server/rpc/events/topics.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { RpcHandler, RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { personMayHearTopic } from '../callers/person-events.ts';
import { requireLiveCaller } from '../callers/require-live-caller.ts';
import { is, takes } from '../schema.ts';

const maxPerConnection = 256;
const maxPerCall = { owner: 64, device: 64, person: 40, external: 8 };

export function addEventMethods(registry: RpcRegistry): void {
  const everybody = { agent: 'open', person: 'member', external: true } as const;
  const topics = { topics: is.list() };
  registry.add('events.subscribe', { ...everybody, params: takes('Starts the events of topics.', topics) }, subscribe);
  registry.add(
    'events.unsubscribe',
    { ...everybody, params: takes('Stops the events of topics.', topics) },
    unsubscribe,
  );
}

/** A topic the caller may not hear is dropped without a word, so that it tells nothing of what exists. */
const subscribe: RpcHandler = (params, context) => {
  const { topics, scope } = context;
  requireLiveCaller(context);
  const added = new Set(
    readTopics(params, scope).filter((topic) => !topics.has(topic) && callerMayHearTopic(context, topic)),
  );
  if (topics.size + added.size > maxPerConnection) {
    throw new OstrelError('conflict', 'Too many subscriptions on this connection.');
  }
  for (const topic of added) topics.add(topic);
  return { ok: true };
};

const unsubscribe: RpcHandler = (params, { topics, scope }) => {
  for (const topic of readTopics(params, scope)) topics.delete(topic);
  return { ok: true };
};

function readTopics({ topics }: JsonObject, scope: CallerScope): string[] {
  const max = maxPerCall[scope.kind];
  if (!Array.isArray(topics) || topics.length > max) rejectParam('topics', `a list of at most ${max} topics`);
  if (topics.every(isTopic)) return topics;
  return rejectParam(
    'topics',
    "topics like 'chats', 'tasks', 'org', 'providers', 'system', 'chat:<id>' or 'runs:<agentId>'",
  );
}

function callerMayHearTopic({ services, scope }: RpcContext, topic: string): boolean {
  return scope.kind === 'person' ? personMayHearTopic(services, scope, topic) : topicVisibleTo(scope, topic);
}
