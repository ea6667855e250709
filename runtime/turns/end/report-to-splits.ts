import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { cutByShutdown } from '../../splits/parts/part-texts.ts';
import type { PartRunEnd } from '../../splits/split-facts.ts';
import { partAnswer } from '../../splits/texts/part-answer.ts';
import { awaitingChat } from '../answer/answer-rule.ts';
import type { Attempt } from '../run/run-attempt.ts';
import type { Turn } from '../run/turn.ts';

/** Tells split work how a turn ended: that of a part, or one that may have parts. Without a result it crashed. */
export function reportToSplits(services: Services, turn: Turn, result: Attempt | undefined): void {
  const { splits, runs, log } = services;
  const { runId, stopKind, work } = turn;
  const report = () => {
    if (work.split) return splits.onSplitRunEnd(work.split.splitId, partRunEnd(services, turn, result));
    const isDone = runs.get(runId)?.status === 'done';
    const how = isDone ? 'done' : stopKind === 'human' ? 'stopped' : 'failed';
    splits.afterParentTurn(runId, how, awaitingChat(services, turn) !== undefined);
  };
  guarded(log, 'split bookkeeping after the turn failed', report, { runId });
}

function partRunEnd(services: Services, { runId, stopKind }: Turn, result: Attempt | undefined): PartRunEnd {
  const run = services.runs.get(runId);
  const failed = { runId, status: 'failed' } as const;
  if (!run || !result) return { ...failed, error: 'The turn failed unexpectedly.' };
  if (run.status === 'done') {
    if (partAnswer(services, run) || result.files?.length) return { runId, status: 'done' };
    const error = 'It ended without last words or a note to its origin – nothing came back.';
    return { ...failed, retryable: true, error };
  }
  if (stopKind === 'human') return { runId, status: 'stopped' };
  if (stopKind === 'shutdown') return { ...failed, retryable: true, requeue: true, error: cutByShutdown };
  // Whatever is not known to have had no effect is not simply done again.
  const isKnown = services.runs.unknownCalls(runId).length === 0;
  const { setup, noUse } = result.error?.details ?? {};
  const retryable = isKnown && !setup && !noUse;
  if (stopKind) return { ...failed, retryable, error: 'The split was cut off.' };
  return { ...failed, retryable, wait: result.held && result.accountsFailed, error: run.error };
}
