import { errorData } from '../../../common/error-data.ts';
import { type ErrorData, errorText } from '../../../common/errors.ts';
import { oneLine } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { guarded } from '../../../machine/log/log.ts';
import { type ParsedText, parseChatBlocks } from '../../org/chat-blocks/parse-chat-blocks.ts';
import { broughtNews } from '../../org/delivery/brakes/turn-news.ts';
import type { Services } from '../../services.ts';
import type { TaskTurnEnd } from '../../tasks/watch/after-turn.ts';
import { isSilent, leftUnanswered, wasOnlyThanked } from '../answer/answer-rule.ts';
import { checkInBookkeeping } from '../check-ins/check-in-bookkeeping.ts';
import { isCheckIn } from '../check-ins/check-in-wake.ts';
import { wordsOfTurn } from '../input/words-of.ts';
import { scrubbedPreview } from '../journal/scrubbed-preview.ts';
import { addRepairNotes } from '../repair-notes.ts';
import type { Attempt } from '../run/run-attempt.ts';
import type { Turn } from '../run/turn.ts';
import { writeLastTurnFiles } from './last-turn-files.ts';
import { settleDone, settleFailed, settleInterrupted, settleStopped, tryAgainLater } from './settle-turn.ts';
import { stalledAgain } from './stalled-again.ts';
import { tellDealtWith } from './tell-dealt-with.ts';

interface Ending {
  outcome: TaskTurnEnd['outcome'];
  /** Its wakes are back in the queue. */
  comesBack: boolean;
  /** Another try would end alike: only a person takes it up. */
  noUse?: boolean;
  error?: string;
}

const closeAgainMs = 5 * secondMs;
const unexplained: ErrorData = { code: 'internal', message: 'The model could not complete this turn.' };
const emptyAnswer: ErrorData = { code: 'internal', message: 'The model gave an empty answer.' };

/** Stores how a turn ended, then tells those who keep watch over the work. */
export async function finishTurn(services: Services, turn: Turn, ended: Attempt): Promise<void> {
  const isEmpty = ended.stop === 'done' && isSilent(services, turn, ended);
  const result: Attempt = isEmpty ? { ...ended, stop: 'error', error: emptyAnswer } : ended;
  const finished = result.stop === 'done';
  if (finished) turn.blocks.segment(result.text, true);
  else turn.blocks.cut();
  await turn.blocks.done();

  const answer = parseChatBlocks(finished ? result.text : '', { final: true });
  let ending: Ending;
  try {
    ending = services.db.tx(() => settle(services, turn, result, answer));
  } catch (thrown) {
    services.log.error('the end of a turn was not stored', { runId: turn.runId, error: errorText(thrown) });
    closeUnstored(services, turn, errorData(thrown));
    const { stopKind, stopText: error } = turn;
    ending =
      stopKind === 'human' ? { outcome: 'stopped', comesBack: false, error } : { outcome: 'failed', comesBack: true };
  }
  turn.steering.end(finished);
  tellWatchers(services, turn, ending, answer.idle);
  const writeFiles = () => writeLastTurnFiles(services, turn, result.text);
  guarded(services.log, 'last turn files not written', writeFiles, { runId: turn.runId });
}

/**
 * Gives the work back, unless the person stopped it. While nothing can be written (a full disk), it is tried again, or
 * the line would wait for a restart.
 */
function closeUnstored(services: Services, turn: Turn, error: ErrorData): void {
  if (!services.db.isOpen) return;
  try {
    services.db.tx(() => {
      if (turn.stopKind === 'human') {
        settleStopped(services, turn);
        services.runs.end(turn.runId, { status: 'interrupted', error: turn.stopText });
        return;
      }
      tryAgainLater(services, turn, error);
      turn.draft.withdraw();
      services.runs.end(turn.runId, { status: 'failed', error: error.message });
    });
  } catch {
    unrefTimers.set(() => closeUnstored(services, turn, error), closeAgainMs);
  }
}

function settle(services: Services, turn: Turn, result: Attempt, answer: ParsedText): Ending {
  const { stopKind } = turn;
  let ending: Ending;
  if (result.stop === 'done') {
    settleDone(services, turn, result, answer);
    const gather = () => services.splits.markGathered(turn.runId, turn.splitResults?.splitIds ?? []);
    guarded(services.log, 'split results not gathered', gather, { runId: turn.runId });
    ending = { outcome: 'done', comesBack: false };
  } else if (stopKind === 'human') {
    settleStopped(services, turn);
    ending = { outcome: 'stopped', comesBack: false, error: turn.stopText };
  } else if (stopKind) {
    settleInterrupted(services, turn, stopKind);
    ending = { outcome: 'interrupted', comesBack: true, error: turn.stopText };
  } else {
    const given = stalledAgain(services, turn, result.error) ?? result.error ?? unexplained;
    const error = { ...given, message: scrubbedPreview(services.secrets, given.message, 1000) };
    const comesBack = settleFailed(services, turn, error, result);
    ending = { outcome: 'failed', comesBack, noUse: error.details?.noUse === true, error: error.message };
  }
  addRepairNotes(services, turn.work.agent.id, turn.thread, turn.blocks.notes.forNextTurn);
  guarded(services.log, 'mail that was dealt with is not told', () => tellDealtWith(services, turn.runId));
  services.runs.end(turn.runId, {
    status: ending.outcome === 'stopped' ? 'interrupted' : ending.outcome,
    error: ending.error,
    summary:
      scrubbedPreview(services.secrets, oneLine(answer.rest || (answer.blocks[0]?.body ?? '')), 200) || undefined,
  });
  return ending;
}

function tellWatchers(
  services: Services,
  turn: Turn,
  { outcome, comesBack, noUse, error }: Ending,
  idle: boolean,
): void {
  const { runId, work } = turn;
  const { agent, conversationId, taskId, wakes, split } = work;
  // Work that was handed over goes on by its own wake.
  if (split || (outcome === 'interrupted' && turn.handOver !== undefined)) return;
  const agentId = agent.id;
  const didWork = guarded(services.log, 'news of a turn not read', () => broughtNews(services, runId)) ?? false;
  const afterTurn = () =>
    taskId && services.ownership.afterTurn({ agentId, taskId, runId, outcome, progressed: didWork });
  guarded(services.log, 'ownership.afterTurn failed', afterTurn, { runId });

  if (comesBack || noUse || outcome === 'interrupted') return;
  guarded(services.log, 'check-in bookkeeping failed', () => {
    const unanswered =
      outcome === 'done' && leftUnanswered(services, turn) && !(idle && wasOnlyThanked(services, turn));
    const wasCheckIn = wakes.every(isCheckIn);
    checkInBookkeeping(services, {
      agentId,
      wokenBy: wordsOfTurn(services, runId),
      conversationId,
      taskId,
      outcome,
      error,
      wasCheckIn,
      didWork,
      idle,
      unanswered,
    });
  });
}
