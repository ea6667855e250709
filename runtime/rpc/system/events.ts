import { OstrelError } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import { type CallerScope, callingAgentId, isAgentOrScript } from '../../../common/rpc.ts';
import { mayFollow } from '../../security/others-chats.ts';
import { isTopic, topicVisibleTo } from '../../server/rpc/events/topics.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { colleagueMayHearTopic } from '../callers/colleague-events.ts';
import { requireLiveCaller } from '../callers/require-live-caller.ts';
import type { Handler } from '../registrar.ts';

const maxPerConnection = 256;
const maxPerCall = { owner: 64, device: 64, person: 40, external: 8 };

/** A topic the caller may not hear is dropped without a word, so that it tells nothing of what exists. */
export const subscribe: Handler<'events.subscribe'> = (params, context) => {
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

export const unsubscribe: Handler<'events.unsubscribe'> = (params, { topics, scope }) => {
  for (const topic of readTopics(params, scope)) topics.delete(topic);
  return { ok: true };
};

function readTopics({ topics }: ParamsOf<'events.subscribe'>, scope: CallerScope): string[] {
  const max = maxPerCall[scope.kind];
  if (!Array.isArray(topics) || topics.length > max) rejectParam('topics', `a list of at most ${max} topics`);
  if (topics.every(isTopic)) return topics;
  return rejectParam(
    'topics',
    "topics like 'chats', 'tasks', 'org', 'providers', 'system', 'chat:<id>' or 'runs:<agentId>'",
  );
}

function callerMayHearTopic({ services, scope }: RpcContext, topic: string): boolean {
  if (scope.kind === 'person') return colleagueMayHearTopic(services, scope, topic);
  return topicVisibleTo(scope, topic) && (!isAgentOrScript(scope) || mayFollow(services, callingAgentId(scope), topic));
}
