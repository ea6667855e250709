import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { blockErrorLines } from '../../../common/blocks/message/block-error-lines.ts';
import { errorData } from '../../../common/error-data.ts';
import { type ErrorData, errorText } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { MessageMeta } from '../../../common/records/message.ts';
import type { PartRunEnd } from '../../../common/records/split-facts.ts';
import { countOf, cutText, oneLine } from '../../../common/text/cut-text.ts';
import { seenFromElsewhere } from '../../../common/text/seen-from-elsewhere.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { EngineResult } from '../../engines/contract/engine-request.ts';
import { type ParsedText, parseChatBlocks } from '../../org/chat-blocks/parse-chat-blocks.ts';
import { broughtNews } from '../../org/delivery/brakes/turn-news.ts';
import type { Services } from '../../services.ts';
import { cutByShutdown } from '../../splits/parts/part-texts.ts';
import { partAnswer } from '../../splits/texts/part-answer.ts';
import { sleptText } from '../../sync/moves/slept-work.ts';
import { untilTold } from '../../tasks/wakes/wake-queue.ts';
import type { WakeReturn } from '../../tasks/wakes/wake-returns.ts';
import type { TaskTurnEnd } from '../../tasks/watch/after-turn.ts';
import { giveUpWork, noteNextTry, takeUpFailedWork } from '../../tasks/work/failed-work.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { whoHearsOfTrouble } from '../../visibility/who-hears-of-trouble.ts';
import { awaitingChat, isSilent, leftUnanswered, wasOnlyThanked } from '../answer/answer-rule.ts';
import { postNoAnswer, postStopOfTurn, postTurnAnswer } from '../answer/post-turn-answer.ts';
import { isCheckIn } from '../check-ins/check-in-wake.ts';
import { checkInBookkeeping } from '../check-ins/check-ins.ts';
import { wordsOfTurn } from '../input/words-of.ts';
import { scrubbedPreview } from '../journal/scrubbed-preview.ts';
import { type Cut, stopKinds, whyEnded } from '../journal/why-ended.ts';
import { addRepairNotes, forgetRepairNotes } from '../repair-notes.ts';
import { isRetryNote, type RunErrorKind, retryNote, runErrorKind } from '../retry-note.ts';
import type { Attempt } from '../run/run-attempt.ts';
import type { Turn } from '../run/turn.ts';
import { wayBackKey } from '../ways-back.ts';
import { writeLastTurnFiles } from './last-turn-files.ts';
import { giveLinesBack, settleLines } from './settle-lines.ts';
import { tellDealtWith } from './tell-dealt-with.ts';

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

const closeAgainMs = 5 * secondMs;
const unexplained: ErrorData = { code: 'internal', message: 'The model could not complete this turn.' };
const emptyAnswer: ErrorData = { code: 'internal', message: 'The model gave an empty answer.' };

interface Ending {
  outcome: TaskTurnEnd['outcome'];
  /** Its wakes are back in the queue. */
  comesBack: boolean;
  /** Another try would end alike: only a person takes it up. */
  noUse?: boolean;
  error?: string;
}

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
    ending = turn.stopped
      ? { outcome: 'stopped', comesBack: false, error: turn.whyEnded }
      : { outcome: 'failed', comesBack: true };
  }
  turn.steering.end(finished);
  tellWatchers(services, turn, ending, answer.idle);
  const writeFiles = () => writeLastTurnFiles(services, turn, result.text);
  guarded(services.log, 'last turn files not written', writeFiles, { runId: turn.runId });
}

/**
 * The four ways in which a turn ends. Each runs inside one transaction with the run's end, so a crash leaves either the answer,
 * the read mark and the finished wakes, or none of them.
 */
function settle(services: Services, turn: Turn, result: Attempt, answer: ParsedText): Ending {
  let ending: Ending;
  if (result.stop === 'done') {
    settleDone(services, turn, result, answer);
    const gather = () => services.splits.markGathered(turn.runId, turn.splitResults?.splitIds ?? []);
    guarded(services.log, 'split results not gathered', gather, { runId: turn.runId });
    ending = { outcome: 'done', comesBack: false };
  } else if (turn.stopped) {
    settleStopped(services, turn);
    ending = { outcome: 'stopped', comesBack: false, error: turn.whyEnded };
  } else if (turn.cut) {
    settleInterrupted(services, turn, turn.cut);
    ending = { outcome: 'interrupted', comesBack: true, error: turn.whyEnded };
  } else {
    const given = stalledAgain(services, turn, result.error) ?? result.error ?? unexplained;
    const error = { ...given, message: scrubbedPreview(services.secrets, given.message, 1000) };
    const comesBack = settleFailed(services, turn, error, result);
    ending = { outcome: 'failed', comesBack, noUse: error.details?.noUse === true, error: error.message };
  }
  addRepairNotes(services, turn.work.agent.id, turn.thread, turn.blocks.notes.forNextTurn());
  guarded(services.log, 'mail that was dealt with is not told', () => tellDealtWith(services, turn.runId));
  services.runs.end(turn.runId, {
    status: ending.outcome === 'stopped' ? 'interrupted' : ending.outcome,
    error: ending.error,
    summary:
      scrubbedPreview(services.secrets, oneLine(answer.rest || (answer.blocks[0]?.body ?? '')), 200) || undefined,
  });
  return ending;
}

function settleDone(services: Services, turn: Turn, result: EngineResult, answer: ParsedText): void {
  const { agent } = turn.work;
  const notes = postTurnAnswer(services, turn, result, answer);
  settleLines(services, turn, 'done');
  if (turn.work.taskId) takeUpFailedWork(services, turn.work.taskId);
  forgetRepairNotes(services, agent.id, turn.thread, turn.repairNotes);
  addRepairNotes(services, agent.id, turn.thread, [...notes, ...blockErrorLines(turn.draft.words(answer.rest))]);
}

/** The person's stop: the work is over. */
function settleStopped(services: Services, turn: Turn): void {
  postStopOfTurn(services, turn);
  settleLines(services, turn, 'stopped');
}

/** Cut off through no fault of its own: the work comes back at once, and the claim does not count. */
function settleInterrupted(services: Services, turn: Turn, cut: Cut): void {
  const { handOver, work } = turn;
  const awaited = cut === 'sleep' ? services.sync.moves.putOff(turn) : undefined;
  if (awaited) postNoAnswer(services, turn, 'failed', { error: sleptText(awaited) });
  else turn.draft.withdraw();
  const cause = cut === 'shutdown' ? 'restart' : 'cut';
  const wait = awaited ? unseenMs : afterSleepMs;
  const soon = cut === 'sleep' ? services.clock.now() + wait : undefined;
  const dueAt = awaited && awaitingChat(services, turn) ? untilTold : soon;
  const note = turn.steering.reading && noteFor(services, turn, cause);
  giveLinesBack(services, turn, cut, { why: returnAfter(services, turn, cut), dueAt, note });
  if (handOver === undefined) return;
  const { agent, reason, conversationId, taskId, origin } = work;
  const coalesceKey = wayBackKey(cut === 'move' ? 'moved' : 'continue', conversationId, taskId);
  const about = { agentId: agent.id, conversationId, taskId, origin, wokenBy: wordsOfTurn(services, turn.runId) };
  services.wakes.wake({ ...about, reason, note: handOver, coalesceKey });
}

function noteFor(services: Services, { work: { taskId } }: Turn, cause: RunErrorKind, detail?: string): string {
  return retryNote({ cause, detail, on: taskId && services.tasks.get(taskId)?.title });
}

function returnAfter({ runs }: Services, { runId }: Turn, cut: Cut): WakeReturn {
  const why = returnsAfterCut[cut];
  return why === 'untouched' && runs.items(runId, { kinds: ['tool_call'], brief: true }).length > 0 ? 'begun' : why;
}

/**
 * A model that thinks in silence for longer than it may is cut off, and would be in each further try. After the second time
 * the person decides, who may know of a better model.
 */
function stalledAgain({ runs }: Services, turn: Turn, error: ErrorData | undefined): ErrorData | undefined {
  if (error?.details?.quietMs === undefined) return undefined;
  const hasStalled = (runId: string) => runs.items(runId, { kinds: ['note'] }).some(({ data }) => data.stalled);
  if (!turn.unfinishedBefore.some(({ id }) => hasStalled(id))) return undefined;
  const message = `${error.message} That was the second time, and each try costs as much. Should it try again, or would another model do better?`;
  return { ...error, message, details: { ...error.details, noUse: true } };
}

type Blame = Pick<Attempt, 'accountsFailed' | 'held' | 'asked'>;

/** Says whether the work is tried again. After the last attempt it is left to the check-in, and the person is told. */
function settleFailed(services: Services, turn: Turn, error: ErrorData, blame: Blame = {}): boolean {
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
    const nextTry = services.clock.now() + tryAgainLater(services, turn, error, blame);
    if (taskId && !blame.held) noteNextTry(services, taskId, failure, nextTry);
    if (blame.asked) {
      turn.draft.withdraw();
      return true;
    }
    postNoAnswer(services, turn, 'failed', {
      ...contextLimitOf(turn, error),
      ...(blame.held
        ? { error: `${error.message} It is tried again as soon as a model can run it.` }
        : { error: error.message, nextTry }),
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
  const people = whoHearsOfTrouble(services, colleaguesBehind(services, turn.runId), turn.work);
  const why = `${failure.why} ${agent.name} gave up after ${countOf(triesOf(turn), 'try', 'tries')}.`;
  if (taskId) giveUpWork(services, taskId, { ...failure, why }, people[0] ?? humanId);
  for (const person of people) services.notifications.notify({ person }, notice);
  return false;
}

/** The claims that the end of the app cut off tried nothing. */
function triesOf({ work, unfinishedBefore }: Turn): number {
  const cuts = unfinishedBefore.filter((run) => whyEnded(run) === 'shutdown').length;
  return Math.max(1, ...work.wakes.map(({ attempts }) => attempts - cuts));
}

/**
 * Gives the wait. Work that is `held` needs none: it waits for an account, and starts when any comes back. What the
 * accounts failed to run is no try of the work, so it outlasts an outage of any length.
 */
function tryAgainLater(
  services: Services,
  turn: Turn,
  error: ErrorData,
  { accountsFailed = false, held = false }: Blame = {},
): number {
  const nth = accountsFailed ? turn.unfinishedBefore.length + 1 : triesOf(turn);
  const delay = held ? 0 : backoffDelay(nth, backoffTable.work, error.retryAfterMs);
  const cause = runErrorKind(error);
  const note = noteFor(services, turn, cause, cause === 'error' ? error.message : undefined);
  const why = accountsFailed ? 'outage' : 'failed';
  giveLinesBack(services, turn, 'failed', { why, dueAt: services.clock.now() + delay, note });
  return delay;
}

/** What the page needs to offer a bigger model. */
function contextLimitOf({ route }: Turn, { details }: ErrorData): MessageMeta {
  const required = details?.modelContextRequired;
  return typeof required === 'number' ? { modelContextRequired: required, modelContextRejected: route.modelId } : {};
}

/** What the wakes and the lines asked for must not go out of the agent's sight with them. */
function givenUpNotes(turn: Turn): string[] {
  const { wakes, conversationId } = turn.work;
  const { reading } = turn.steering;
  const notes = wakes.filter((wake) => !isCheckIn(wake)).flatMap(({ note }) => note?.split('\n\n') ?? []);
  if (reading && reading.lastSeq > reading.fromSeq) {
    const call = `chat.read {"chatId": "${conversationId}", "afterSeq": ${reading.fromSeq}}`;
    notes.push(`the lines of ${conversationId} after #${reading.fromSeq}; ${call} shows them.`);
  }
  return notes
    .filter((note) => !isRetryNote(note))
    .map((note) => `I gave up on this after ${countOf(triesOf(turn), 'failed turn')}: ${cutText(note, 1000)}`);
}

/**
 * Gives the work back, unless the person stopped it. While nothing can be written (a full disk), it is tried again, or
 * the line would wait for a restart.
 */
function closeUnstored(services: Services, turn: Turn, error: ErrorData): void {
  if (!services.db.isOpen) return;
  try {
    services.db.tx(() => {
      if (turn.stopped) {
        settleStopped(services, turn);
        services.runs.end(turn.runId, { status: 'interrupted', error: turn.whyEnded });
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

/** Tells split work how a turn ended: that of a part, or one that may have parts. Without a result it crashed. */
export function reportToSplits(services: Services, turn: Turn, result: Attempt | undefined): void {
  const { splits, runs, log } = services;
  const { runId, stopped, work } = turn;
  const report = () => {
    if (work.split) return splits.onSplitRunEnd(work.split.splitId, partRunEnd(services, turn, result));
    const isDone = runs.get(runId)?.status === 'done';
    const how = isDone ? 'done' : stopped ? 'stopped' : 'failed';
    const attempts = [runId, ...turn.unfinishedBefore.map(({ id }) => id)];
    splits.afterParentTurn(runId, how, awaitingChat(services, turn) ? attempts : []);
  };
  guarded(log, 'split bookkeeping after the turn failed', report, { runId });
}

function partRunEnd(services: Services, { runId, cut, stopped }: Turn, result: Attempt | undefined): PartRunEnd {
  const run = services.runs.get(runId);
  const failed = { runId, status: 'failed' } as const;
  if (!run || !result) return { ...failed, error: 'The turn failed unexpectedly.' };
  if (run.status === 'done') {
    if (partAnswer(services, run) || result.files?.length) return { runId, status: 'done' };
    const error = 'It ended without last words or a note to its origin – nothing came back.';
    return { ...failed, retryable: true, error };
  }
  // Its agent would begin it anew, taking the stop for a mishap.
  const byPerson = stopped && stopKinds[stopped.kind].isPersons && 'Stopped by a person, for good.';
  if (stopped) return { runId, status: 'stopped', error: byPerson || undefined };
  if (cut === 'shutdown') return { ...failed, retryable: true, requeue: true, error: cutByShutdown };
  // Whatever is not known to have had no effect is not simply done again.
  const isKnown = services.runs.unknownCalls(runId).length === 0;
  const { setup, noUse } = result.error?.details ?? {};
  const retryable = isKnown && !setup && !noUse;
  if (cut) return { ...failed, retryable, error: 'The split was cut off.' };
  return { ...failed, retryable, wait: result.held && result.accountsFailed, error: run.error };
}
