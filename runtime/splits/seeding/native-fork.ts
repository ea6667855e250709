import { errorText } from '../../../common/errors.ts';
import { contextTokensOf } from '../../../common/records/catalog-model.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { untrustedSessionText } from '../../engines/cli/native-sessions/native-session-seal.ts';
import type { Engine } from '../../engines/contract/engine.ts';
import type { Services } from '../../services.ts';
import { EngineSessionStore } from '../../storage/runs/engine-session-store.ts';
import { sessionTooLargeReason } from '../split-limits.ts';
import type { SeedRequest, SplitSeed } from '../split-seed.ts';

/** Of a model's window, what a session may fill and still have room to work. */
const usableShare = 0.8;
const assumedWindow = 200_000;

type ForkedSession = NonNullable<SplitSeed['session']>;

/** A fork of the origin's own session; or why there is none. */
export async function nativeFork(
  services: Services,
  engine: Engine,
  request: SeedRequest,
): Promise<ForkedSession | string> {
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
