import { dropUndefined } from '../../../common/columns.ts';
import type { LiveActivity } from '../../../common/records/activity.ts';
import type { Run } from '../../../common/records/run.ts';
import type { ParentSession, SplitGroup } from '../../../common/records/split.ts';
import type { Services } from '../../services.ts';
import { EngineSessionStore } from '../../storage/runs/engine-session-store.ts';
import { readTurnMarks, type SessionKey } from '../../turns/sessions/session-records.ts';
import { threadOfTurn } from '../../visibility/colleague-turn.ts';

/** The origin's engine session at the start of its group. `activity`: the origin's turn, until its lane is free. */
export function parentSessionAt(
  services: Services,
  { agentId, parentRunId }: SplitGroup,
  origin: Run | undefined,
  activity: LiveActivity | undefined,
): ParentSession | undefined {
  const live = origin?.status === 'running' ? activity : undefined;
  const engine = live?.engine ?? origin?.engine;
  // Only Claude Code can fork a session while a turn goes on in it.
  if (!engine || (live && engine !== 'claude')) return undefined;
  const thread = threadOfTurn(services, { runId: parentRunId });
  const session = new EngineSessionStore(services.db).get(agentId, thread, engine);
  if (!session || (!live && session.updatedAt < (origin?.startedAt ?? 0))) return undefined;
  const { accountId, ref, contextTokens } = session;
  const turn = live ? undefined : turnOf(services, { agentId, thread, engine }, ref, origin?.id);
  return dropUndefined({ engine, accountId, ref, contextTokens, turn, model: live?.model });
}

/** The engine's own id of the run's turn, where the session can be taken back to it. */
function turnOf(services: Services, key: SessionKey, ref: string, runId: string | undefined): string | undefined {
  const mark = readTurnMarks(services.kv, key, ref).at(-1);
  const items = services.ledger.store(key.agentId, key.thread).inPlay();
  return mark && items.find(({ order }) => order === mark.from)?.runId === runId ? mark.turn : undefined;
}
