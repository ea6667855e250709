import { dropUndefined } from '../../../common/columns.ts';
import { errorText } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { contextTokensOf } from '../../../common/records/catalog-model.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { splitThread } from '../../../common/threads.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import { untrustedSessionText } from '../../engines/cli/native-sessions/native-session-seal.ts';
import type { Engine } from '../../engines/contract/engine.ts';
import { tokensForChars } from '../../engines/shared/tokens-for-chars.ts';
import type { Services } from '../../services.ts';
import { EngineSessionStore } from '../../storage/runs/engine-session-store.ts';
import { totalCost } from '../../turns/ledger/context-item.ts';
import { hideInCopy } from '../../turns/ledger/fold/hide-items.ts';
import { sessionTooLargeReason } from '../split-limits.ts';
import type { SeedRequest, SplitSeed } from '../split-seed.ts';

/** How many times as much a provider takes for writing its cache as for reading it, where no price is known. */
const assumedRatio = 40;
/** Codex counts more tokens for the same text. */
const engineScales: Record<string, number> = { codex: 1.7 };

/** Of a model's window, what a session may fill and still have room to work. */
const usableShare = 0.8;
const assumedWindow = 200_000;

/**
 * Decides what a part's first turn begins with. One that forks its origin gets the origin's record in its own thread,
 * and goes on in a fork of the origin's session where the engine can make one.
 */
export async function seedPart(services: Services, request: SeedRequest): Promise<SplitSeed> {
  const { splits, engines } = services;
  const { facts, runId, route } = request;
  const { splitId } = facts;
  if (facts.context === 'brief') {
    splits.markFork(splitId, { how: 'fresh' });
    return { how: 'fresh' };
  }

  const engine = engines.get(route.engine);
  const record = services.ledger.store(request.agent.id, splitThread(splitId));
  const copied = copyRecord(services, request);
  let condensed = copied > 0 ? hidePicked(services, request) : 0;
  const mayFork =
    engine.caps.sessions && (condensed === 0 || isForkCheaper(services, request, totalCost(record.shown())));
  const forked = mayFork ? await nativeFork(services, engine, request) : undefined;
  if (typeof forked === 'object' && condensed > 0) {
    // The fork holds what was to be hidden, and the record must say what the session holds.
    record.clear();
    copyRecord(services, request);
    condensed = 0;
  }

  const session = typeof forked === 'object' ? forked : undefined;
  const reason = typeof forked === 'string' ? forked : undefined;
  // Only a session that can be filled with the record knows it as its own past.
  const isWhole = reason !== sessionTooLargeReason && (!engine.caps.sessions || engine.caps.rebuild);
  const how = session ? 'native' : copied === 0 ? 'fresh' : isWhole ? 'ledger' : 'text';
  const parentRef = session?.parentRef;
  const fellBack = reason && [`native: ${reason}`];
  const note: JsonObject = dropUndefined({ splitSeed: how, condensed: condensed || undefined, parentRef, fellBack });
  services.runs.item(runId, { kind: 'note', data: note });
  const place = session && { engine: engine.id, accountId: route.account.id };
  splits.markFork(splitId, dropUndefined({ how, ...place, parentRef }));
  return dropUndefined({ how, session });
}

/** Gives the number of items. A thread that holds some already is left as it is. */
function copyRecord({ ledger }: Services, { agent, facts }: SeedRequest): number {
  return ledger.fork(agent.id, facts.parentThread, splitThread(facts.splitId), facts.parentRunId);
}

function hidePicked(services: Services, { agent, facts: { pick, splitId } }: SeedRequest): number {
  if (!pick?.hide && !pick?.hideBefore) return 0;
  const hide = () => hideInCopy(services, agent.id, splitThread(splitId), pick);
  return guarded(services.log, "the part's record was not folded; it starts as before", hide, { splitId }) ?? 0;
}

/**
 * Whether reading the origin's whole context from the provider's cache, in each call, costs less than writing a smaller
 * one anew. `recordTokens`: what is left of the record.
 */
function isForkCheaper(services: Services, request: SeedRequest, recordTokens: number): boolean {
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

type ForkedSession = NonNullable<SplitSeed['session']>;

/** A fork of the origin's own session; or why there is none. */
async function nativeFork(services: Services, engine: Engine, request: SeedRequest): Promise<ForkedSession | string> {
  const { facts, route, runId, agent, cwd } = request;
  const parent = facts.parentSession;
  const reason = whyNoFork(services, engine, request);
  if (reason || !parent || !engine.fork) return reason ?? 'the engine cannot fork';
  const { account, model } = route;
  try {
    if ((await engine.managedResume?.(account, parent.ref)) === false) return untrustedSessionText;
    const about = { runId, agentId: agent.id, account, model, cwd };
    const { ref, generation = 1 } = await engine.fork({ ...about, parentRef: parent.ref, lastTurn: parent.turn });
    return ref && ref !== parent.ref ? { ref, generation, parentRef: parent.ref } : 'the engine gave no new session';
  } catch (error) {
    return firstChars(errorText(error), 200);
  }
}

function whyNoFork(services: Services, engine: Engine, { agent, facts, route }: SeedRequest): string | undefined {
  const { parentSession: parent, parentRunId, parentThread } = facts;
  const origin = services.runs.get(parentRunId);
  if (!engine.caps.fork || !engine.fork) return 'the engine cannot fork';
  if (origin?.engine !== engine.id) return "the parent's turn ran on another engine";
  if (origin.accountId !== route.account.id) return "the parent's turn ran on another account";
  if (parent?.engine !== engine.id) return "the parent's splitting turn left no session on this engine";
  if (parent.accountId !== route.account.id) return 'the parent session belongs to another account';

  const sessions = new EngineSessionStore(services.db);
  const window = sessions.reportedWindow(engine.id, route.modelId) ?? contextTokensOf(route.entry) ?? assumedWindow;
  if ((parent.contextTokens ?? 0) > window * usableShare) return sessionTooLargeReason;
  // Without the turn's own mark a fork takes in whatever came after the split.
  const now = sessions.get(agent.id, parentThread, engine.id);
  const endedAt = origin.endedAt ?? Infinity;
  const hasGoneOn = parent.model ? origin.endedAt !== undefined : now?.ref === parent.ref && now.updatedAt > endedAt;
  return hasGoneOn && !parent.turn ? 'the parent session has gone on since the split' : undefined;
}
