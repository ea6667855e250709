import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { mainThread } from '../../../common/threads.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import { addressedSeqs, repliedSeqs } from '../../org/delivery/addressed-marks.ts';
import type { Services } from '../../services.ts';
import { colleaguesIn, joinedWords, type WhoseWords, wordsFor } from '../../visibility/whose-words.ts';
import { isSwitchedOn } from '../dispatch/is-switched-on.ts';
import { wordsOfTasks } from '../input/words-of.ts';
import { checkInNote, maxAsks } from './check-in-note.ts';
import { armCheckIn, cancelCheckIn, isCheckIn } from './check-in-wake.ts';
import { clearIdleRecord, idleRecord, saveIdleRecord } from './idle-record.ts';
import { type OpenLoop, openLoops } from './open-loops.ts';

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
  const owed = wasCheckIn && before.left === 'answer' && !hasAnswered(services, agentId, conversationId);
  const left = outcome === 'failed' ? 'failure' : unanswered || owed ? 'answer' : undefined;
  saveIdleRecord(services, agentId, { asks, chain, stuckAt: stuck ? now : undefined, left });
  // Parts that are still at work bring the agent back when they end.
  if (stuck || services.splits.activeOn(agentId, mainThread, 1).length > 0) return;

  const delay = unanswered && !wasCheckIn ? minuteMs : backoffDelay(asks + 1, backoffTable.quiet);
  const { loops: named, wokenBy, isTurns } = checkInRound(services, loops, turn);
  const note = checkInNote(named, asks, isTurns ? { idle, failed: outcome === 'failed', error } : {});
  const about = isTurns ? { conversationId, taskId } : { taskId: named.find((loop) => loop.kind === 'task')?.id };
  armCheckIn(services, { agentId, ...about, note, dueAt: now + delay, wokenBy });
}

/** Whatever it was told last in the chat. */
function hasAnswered(services: Services, agentId: string, chatId: string | undefined): boolean {
  if (!chatId) return false;
  return repliedSeqs(services, agentId, chatId).has(Math.max(...addressedSeqs(services, agentId, chatId)));
}

/** Wakes an idle agent at that time if it owns open work, and says whether it will. */
export function armOpenWorkCheckIn(services: Services, agentId: string, at: number): boolean {
  const arm = () => {
    const { asks, stuckAt } = idleRecord(services, agentId);
    if (!isSwitchedOn(services, services.agents.get(agentId)) || stuckAt) return false;
    const wakes = services.wakes.list(agentId);
    if (wakes.some((wake) => wake.claimedAt !== undefined || !isCheckIn(wake) || wake.dueAt <= at)) return false;
    const { loops, wokenBy } = checkInRound(services, openLoops(services, agentId));
    const taskId = loops.find((loop) => loop.kind === 'task')?.id;
    if (taskId) armCheckIn(services, { agentId, taskId, dueAt: at, note: checkInNote(loops, asks), wokenBy });
    return taskId !== undefined;
  };
  return guarded(services.log, 'check-in for open work not armed', arm, { agentId }) ?? false;
}

/** What one check-in names. */
interface Round {
  loops: OpenLoop[];
  wokenBy: WhoseWords;
  /** It goes on with the turn that ended. */
  isTurns: boolean;
}

/**
 * An agent has one check-in at a time, and a turn has the rights of the least of those whose work it names: so it names that
 * of the same people alone. After the turn's own comes the others', and after a check-in theirs first. Work that was told to a
 * model at home alone is brought up apart, since it goes on there.
 */
function checkInRound(services: Services, loops: readonly OpenLoop[], turn?: EndedTurn): Round {
  const keyOf = (words: WhoseWords, home = '') => [colleaguesIn(words).join(), home].join('\n');
  const rounds = new Map<string, Round>();
  for (const loop of loops) {
    const task = loop.kind === 'task' ? services.tasks.repo.get(loop.id) : undefined;
    const told = loop.kind === 'line' && joinedWords(turn?.wokenBy ?? loop.wokenBy, loop.wokenBy);
    const wokenBy = told || (task ? wordsOfTasks(task) : wordsFor([]));
    const key = keyOf(wokenBy, task?.ledger.toldAtHome);
    const known = rounds.get(key);
    if (known) known.loops.push(loop);
    else rounds.set(key, { loops: [loop], wokenBy, isTurns: false });
  }
  if (!turn) return [...rounds.values()][0] ?? { loops: [], wokenBy: wordsFor([]), isTurns: false };
  const own = keyOf(turn.wokenBy);
  const ofTurn = { loops: rounds.get(own)?.loops ?? [], wokenBy: turn.wokenBy, isTurns: true };
  const others = [...rounds].flatMap(([key, round]) => (key === own ? [] : round));
  const isTurnsNext = turn.outcome === 'failed' || (ofTurn.loops.length > 0 && !turn.wasCheckIn);
  return isTurnsNext ? ofTurn : (others[0] ?? ofTurn);
}
