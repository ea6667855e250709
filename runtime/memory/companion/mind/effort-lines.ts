import { attempt } from '../../../../common/attempt.ts';
import type { Run } from '../../../../common/records/run.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { chatModelHint } from '../../../models/chat-model-choice.ts';
import { modelName } from '../../../models/tools/set/wish-answer.ts';
import type { Services } from '../../../services.ts';
import { personName } from '../../../visibility/member-names.ts';
import { modelRuns } from './agent-brief.ts';
import type { LookRequest } from './look-request.ts';
import { cacheLife, effortKeepsCache } from './prompt-cache.ts';

/** What the model is told about the effort of the coming turn. */
export function effortLines(services: Services, { agent, conversationId, held, beside }: LookRequest): string {
  if (held)
    return "The main AI's coming turn runs at the effort its own request, its task or its fixed setting names – my effort is same.";
  if (beside) return "The main AI's turn has started already – my effort is same, and my pointers reach its next turn.";
  // The coming turn is in the journal already.
  const last = attempt(() => modelRuns(services, agent.id, 50).find(({ status }) => status !== 'running'));
  const context = attempt(() => effortContextLine(services, agent.id, conversationId, last));
  return [context, last && attempt(() => effortCostLine(services, last))].filter(Boolean).join('\n');
}

function effortContextLine(services: Services, agentId: string, chatId?: string, last?: Run): string {
  const picked = chatId && chatModelHint(services, chatId, agentId).effort;
  const wish = picked
    ? `; ${personName(services)} picked effort ${picked} for their newest message – what they want now`
    : '';
  return `The main AI's coming turn: ${last ? `its last turn ran on ${ranOn(services, last)}` : 'no turn yet'}${wish}.`;
}

/** Only while the last turn's cache lives, and another effort would throw it away. */
function effortCostLine(services: Services, last: Run): string {
  const { model = '', startedAt, endedAt = startedAt ?? -Infinity } = last;
  const age = services.clock.now() - endedAt;
  const life = cacheLife(services, model);
  if (effortKeepsCache(services, model) !== false || age > life.ms) return '';
  const minutes = Math.max(0, Math.round(age / minuteMs));
  return `What another effort costs now: the main AI's last turn ran ${minutes} min ago on ${ranOn(services, last)}, and its cache lives ${life.words}. On this engine another effort writes the whole context into the cache again${cachePrices(services, model)}; the same effort reads it from there.`;
}

function ranOn(services: Services, { model, effort }: Run): string {
  return `${modelName(services, model)}${effort ? ` at effort ${effort}` : ''}`;
}

function cachePrices({ catalog }: Services, modelId: string): string {
  const entry = catalog.get(modelId);
  const prior = entry && catalog.priors.priorFor(entry.provider, entry.model);
  const { priceCacheWritePerM: write, priceCachedInputPerM: read } = prior ?? {};
  if (write === undefined || read === undefined) return '';
  const dollars = (price: number) => `$${Math.round(price * 100) / 100}`;
  return ` – ${dollars(write)} per 1M tokens written against ${dollars(read)} read`;
}
