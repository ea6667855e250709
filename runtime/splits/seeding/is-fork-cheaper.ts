import { hourMs } from '../../../common/time/durations.ts';
import { tokensForChars } from '../../engines/shared/tokens-for-chars.ts';
import type { Services } from '../../services.ts';
import type { SeedRequest } from '../split-seed.ts';

/** How many times as much a provider takes for writing its cache as for reading it, where no price is known. */
const assumedRatio = 40;
/** Codex counts more tokens for the same text. */
const engineScales: Record<string, number> = { codex: 1.7 };

/**
 * Whether reading the origin's whole context from the provider's cache, in each call, costs less than writing a smaller
 * one anew. `recordTokens`: what is left of the record.
 */
export function isForkCheaper(services: Services, request: SeedRequest, recordTokens: number): boolean {
  const { facts, route, system, tools } = request;
  const { parentSession: parent, parentRunId } = facts;
  const origin = services.runs.get(parentRunId);
  if (!parent?.contextTokens || !origin || parent.engine !== route.engine) return false;
  const isSameModel = (parent.model ?? origin.model) === route.modelId;
  const lastUsed = origin.endedAt ?? origin.startedAt ?? 0;
  if (!isSameModel || services.clock.now() - lastUsed > hourMs) return false;

  const promptChars = system.stable.length + system.volatile.length + JSON.stringify(tools).length;
  const text = (recordTokens + tokensForChars(promptChars)) / (engineScales[parent.engine] ?? 1);
  const calls = origin.modelCalls || Math.round((origin.inputTokens ?? 0) / parent.contextTokens) || 1;
  return (parent.contextTokens - text) * calls < cacheRatio(services, request) * text;
}

function cacheRatio({ catalog }: Services, { route: { entry } }: SeedRequest): number {
  const prior = catalog.priors.priorFor(entry.provider, entry.model);
  const input = prior?.priceInputPerM ?? entry.price?.inputPerM;
  const write = prior?.priceCacheWritePerM ?? input;
  const read = prior?.priceCachedInputPerM ?? (input && input * 0.1);
  return write && read ? write / read : assumedRatio;
}
