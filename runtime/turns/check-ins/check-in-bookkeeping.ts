import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { mainThread } from '../../../common/threads.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import type { WhoseWords } from '../../visibility/whose-words.ts';
import { isSwitchedOn } from '../dispatch/is-switched-on.ts';
import { checkInNote, maxAsks } from './check-in-note.ts';
import { checkInRound } from './check-in-round.ts';
import { armCheckIn, cancelCheckIn } from './check-in-wake.ts';
import { clearIdleRecord, idleRecord, saveIdleRecord } from './idle-record.ts';
import { openLoops } from './open-loops.ts';

const maxChain = 12;

/** A turn that nothing takes up again by itself. */
interface EndedTurn {
  agentId: string;
  wokenBy: WhoseWords;
  conversationId?: string;
  taskId?: string;
  outcome: 'done' | 'failed' | 'stopped';
  error?: string;
  wasCheckIn: boolean;
  didWork: boolean;
  /** It wrote `<idle/>`. */
  idle: boolean;
  /** A line of its chat was meant for it and got no answer. */
  unanswered: boolean;
}

/** Sees to it that an agent whose work is still open is looked in on, though not for ever. */
export function checkInBookkeeping(services: Services, turn: EndedTurn): void {
  const { agentId, conversationId, taskId, outcome, wasCheckIn, idle, unanswered, error } = turn;
  cancelCheckIn(services, agentId);
  if (outcome !== 'stopped' && !isSwitchedOn(services, services.agents.get(agentId))) return;
  const loops = openLoops(services, agentId, unanswered ? conversationId : undefined);
  if (outcome === 'stopped' || (outcome === 'done' && idle && loops.length === 0)) {
    clearIdleRecord(services, agentId);
    return;
  }

  const before = idleRecord(services, agentId);
  const chain = wasCheckIn ? before.chain + 1 : 0;
  const asks = wasCheckIn && !(outcome === 'done' && turn.didWork) ? before.asks + 1 : 0;
  const now = services.clock.now();
  const stuck = asks >= maxAsks || chain >= maxChain;
  saveIdleRecord(services, agentId, { asks, chain, stuckAt: stuck ? now : undefined });
  // Parts that are still at work bring the agent back when they end.
  if (stuck || services.splits.activeOn(agentId, mainThread, 1).length > 0) return;

  const delay = unanswered && !wasCheckIn ? minuteMs : backoffDelay(asks + 1, backoffTable.quiet);
  const { loops: named, wokenBy, isTurns } = checkInRound(services, loops, turn);
  const note = checkInNote(named, asks, isTurns ? { idle, failed: outcome === 'failed', error } : {});
  const about = isTurns ? { conversationId, taskId } : { taskId: named.find((loop) => loop.kind === 'task')?.id };
  armCheckIn(services, { agentId, ...about, note, dueAt: now + delay, wokenBy });
}
