// The four ways in which a turn ends. Each runs inside one transaction with the run's end, so a crash leaves either
// the answer, the read mark and the finished wakes, or none of them.

import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { blockErrorLines } from '../../../common/blocks/message/block-error-lines.ts';
import type { ErrorData } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { MessageMeta } from '../../../common/records/message.ts';
import { countOf, cutText } from '../../../common/text/cut-text.ts';
import { seenFromElsewhere } from '../../../common/text/seen-from-elsewhere.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { EngineResult } from '../../engines/contract/engine-request.ts';
import type { ParsedText } from '../../org/chat-blocks/parse-chat-blocks.ts';
import type { Services } from '../../services.ts';
import { sleptText } from '../../sync/moves/slept-work.ts';
import { untilTold } from '../../tasks/wakes/wake-queue.ts';
import type { WakeReturn } from '../../tasks/wakes/wake-returns.ts';
import { giveUpWork, noteNextTry, takeUpFailedWork } from '../../tasks/work/failed-work.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { whoHearsOfWork } from '../../visibility/who-hears-of-work.ts';
import { awaitingChat } from '../answer/answer-rule.ts';
import { postNoAnswer, postTurnAnswer } from '../answer/post-turn-answer.ts';
import { isCheckIn } from '../check-ins/check-in-wake.ts';
import { wordsOfTurn } from '../input/words-of.ts';
import { appStoppedText } from '../journal/run-service.ts';
import { addRepairNotes, forgetRepairNotes } from '../repair-notes.ts';
import { isRetryNote, type RunErrorKind, retryNote, runErrorKind } from '../retry-note.ts';
import type { Attempt } from '../run/run-attempt.ts';
import type { Cut, Turn } from '../run/turn.ts';
import { wayBackKey } from '../ways-back.ts';
import { giveLinesBack, settleLines } from './settle-lines.ts';

const maxAttempts = 3;
/** A PC that wakes first needs its network, and hears by it which agents have gone on elsewhere. */
const afterSleepMs = 5 * secondMs;
/** So long a reminder or task waits for a PC that may have done it: no chat shows that it does, and nobody could end that. */
const unseenMs = 10 * minuteMs;

const returnsAfterCut: Readonly<Record<Cut, WakeReturn>> = {
  urgent: 'overtaken',
  reminder: 'untouched',
  continue: 'untouched',
  steps: 'begun',
  shutdown: 'shutdown',
  sleep: 'sleep',
  move: 'moved',
  joined: 'moved',
};

type Blame = Pick<Attempt, 'accountsFailed' | 'held' | 'asked'>;

export function settleDone(services: Services, turn: Turn, result: EngineResult, answer: ParsedText): void {
  const { agent } = turn.work;
  const notes = postTurnAnswer(services, turn, result, answer);
  settleLines(services, turn, 'done');
  if (turn.work.taskId) takeUpFailedWork(services, turn.work.taskId);
  forgetRepairNotes(services, agent.id, turn.thread, turn.repairNotes);
  addRepairNotes(services, agent.id, turn.thread, [...notes, ...blockErrorLines(turn.draft.words(result.text))]);
}

/** The person's stop: the work is over. */
export function settleStopped(services: Services, turn: Turn): void {
  postNoAnswer(services, turn, 'stopped');
  settleLines(services, turn, 'human');
}

/** Cut off through no fault of its own: the work comes back at once, and the claim does not count. */
export function settleInterrupted(services: Services, turn: Turn, stopKind: Cut): void {
  const { handOver, work } = turn;
  const awaited = stopKind === 'sleep' ? services.sync.moves.putOff(turn) : undefined;
  if (awaited) postNoAnswer(services, turn, 'failed', { error: sleptText(awaited) });
  else turn.draft.withdraw();
  const cause = stopKind === 'shutdown' ? 'restart' : 'cut';
  const wait = awaited ? unseenMs : afterSleepMs;
  const soon = stopKind === 'sleep' ? services.clock.now() + wait : undefined;
  const dueAt = awaited && awaitingChat(services, turn) ? untilTold : soon;
  const note = turn.steering.reading && noteFor(services, turn, cause);
  giveLinesBack(services, turn, stopKind, { why: returnAfter(services, turn, stopKind), dueAt, note });
  if (handOver === undefined) return;
  const { agent, reason, conversationId, taskId, origin } = work;
  const coalesceKey = wayBackKey(stopKind === 'move' ? 'moved' : 'continue', conversationId, taskId);
  const about = { agentId: agent.id, conversationId, taskId, origin, wokenBy: wordsOfTurn(services, turn.runId) };
  services.wakes.wake({ ...about, reason, note: handOver, coalesceKey });
}

function returnAfter({ runs }: Services, { runId }: Turn, stopKind: Cut): WakeReturn {
  const why = returnsAfterCut[stopKind];
  return why === 'untouched' && runs.items(runId, { kinds: ['tool_call'], brief: true }).length > 0 ? 'begun' : why;
}

/** Says whether the work is tried again. After the last attempt it is left to the check-in, and the person is told. */
export function settleFailed(services: Services, turn: Turn, error: ErrorData, blame: Blame = {}): boolean {
  const { agent, conversationId, taskId } = turn.work;
  // It is read on all devices.
  const failure = { agentId: agent.id, runId: turn.runId, why: seenFromElsewhere(error.message, undefined) };
  services.runs.item(turn.runId, { kind: 'error', data: { code: error.code, message: error.message } });
  // Whoever reads half an answer decides how it goes on.
  if (error.details?.cutOff && awaitingChat(services, turn)) {
    postNoAnswer(services, turn, 'failed', { error: error.message }, { keepsWords: true });
    settleLines(services, turn, 'halfAnswered');
    return false;
  }
  if (!error.details?.noUse && (blame.accountsFailed || triesOf(turn) < maxAttempts)) {
    const delay = tryAgainLater(services, turn, error, blame);
    if (taskId && !blame.held) noteNextTry(services, taskId, failure, services.clock.now() + delay);
    const minutes = Math.ceil(delay / minuteMs);
    if (blame.asked) {
      turn.draft.withdraw();
      return true;
    }
    const when = blame.held ? 'as soon as a model can run it' : `in ${minutes} min`;
    postNoAnswer(services, turn, 'failed', {
      ...contextLimitOf(turn, error),
      error: `${error.message} It is tried again ${when}.`,
    });
    return true;
  }
  postNoAnswer(services, turn, 'givenUp', { ...contextLimitOf(turn, error), error: error.message });
  settleLines(services, turn, 'givenUp');
  addRepairNotes(services, agent.id, turn.thread, givenUpNotes(turn));
  const notice = {
    kind: 'blocker',
    title: `${agent.name} could not finish its work`,
    body: failure.why,
    tag: `turn-failed:${agent.id}`,
    conversationId,
    taskId,
  } as const;
  const people = whoHearsOfWork(services, colleaguesBehind(services, turn.runId), turn.work);
  const why = `${failure.why} ${agent.name} gave up after ${countOf(triesOf(turn), 'try', 'tries')}.`;
  if (taskId) giveUpWork(services, taskId, { ...failure, why }, people[0] ?? humanId);
  for (const person of people) services.db.afterCommit(() => services.notifications.notify({ person }, notice));
  return false;
}

/**
 * Gives the wait. Work that is `held` needs none: it waits for an account, and starts when any comes back. What the
 * accounts failed to run is no try of the work, so it outlasts an outage of any length.
 */
export function tryAgainLater(
  services: Services,
  turn: Turn,
  error: ErrorData,
  { accountsFailed = false, held = false }: Blame = {},
): number {
  const nth = accountsFailed ? turn.earlier.length + 1 : triesOf(turn);
  const delay = held ? 0 : backoffDelay(nth, backoffTable.work, error.retryAfterMs);
  const cause = runErrorKind(error);
  const note = noteFor(services, turn, cause, cause === 'error' ? error.message : undefined);
  const why = accountsFailed ? 'outage' : 'failed';
  giveLinesBack(services, turn, 'failed', { why, dueAt: services.clock.now() + delay, note });
  return delay;
}

/** What the wakes and the lines asked for must not go out of the agent's sight with them. */
function givenUpNotes(turn: Turn): string[] {
  const { wakes, conversationId } = turn.work;
  const { reading } = turn.steering;
  const notes = wakes.filter((wake) => !isCheckIn(wake)).flatMap(({ note }) => note?.split('\n\n') ?? []);
  if (reading && reading.lastSeq > reading.fromSeq) {
    notes.push(`the lines of ${conversationId} after #${reading.fromSeq}; chat.read shows them.`);
  }
  return notes
    .filter((note) => !isRetryNote(note))
    .map((note) => `I gave up on this after ${countOf(triesOf(turn), 'failed turn')}: ${cutText(note, 1000)}`);
}

/** The claims that the end of the app cut off tried nothing. */
function triesOf({ work, earlier }: Turn): number {
  const cuts = earlier.filter(({ error }) => error === appStoppedText).length;
  return Math.max(1, ...work.wakes.map(({ attempts }) => attempts - cuts));
}

function noteFor(services: Services, { work: { taskId } }: Turn, cause: RunErrorKind, detail?: string): string {
  return retryNote({ cause, detail, on: taskId && services.tasks.get(taskId)?.title });
}

/** What the page needs to offer a bigger model. */
function contextLimitOf({ route }: Turn, { details }: ErrorData): MessageMeta {
  const required = details?.modelContextRequired;
  return typeof required === 'number' ? { modelContextRequired: required, modelContextRejected: route.modelId } : {};
}
