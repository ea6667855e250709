import { dropUndefined } from '../../../common/columns.ts';
import type { JsonObject } from '../../../common/json.ts';
import { splitThread } from '../../../common/threads.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { totalCost } from '../../turns/ledger/context-item.ts';
import { hideInCopy } from '../../turns/ledger/fold/hide-items.ts';
import { sessionTooLargeReason } from '../split-limits.ts';
import type { SeedRequest, SplitSeed } from '../split-seed.ts';
import { isForkCheaper } from './is-fork-cheaper.ts';
import { nativeFork } from './native-fork.ts';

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
