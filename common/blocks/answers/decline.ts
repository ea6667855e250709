import { isPlainObject, trimmed } from '../../json.ts';
import type { Task } from '../../records/task.ts';
import { brief } from '../../text/cut-text.ts';
import { maxDeclineReason } from '../../written-limits.ts';
import { answerFields } from './answer-values.ts';

/** The answer "Can't do this…". */
export interface Decline {
  declined: true;
  reason?: string;
}

export function declineFromReason(written = ''): Decline {
  const reason = brief(written, maxDeclineReason);
  return reason ? { declined: true, reason } : { declined: true };
}

/** Only the bare shape counts: an answer that holds anything else is an answer. */
export function readDecline(answer: unknown): Decline | undefined {
  if (!isPlainObject(answer)) return undefined;
  const { declined, reason, ...rest } = answer;
  const written = reason ?? '';
  if (declined !== true || typeof written !== 'string' || Object.keys(rest).length > 0) return undefined;
  return declineFromReason(written);
}

/** A mini-app writes its own answers, so only the request's `decline` declines its to-do. */
export function declineOf(
  request: { decline?: boolean; answer?: unknown },
  todo?: Pick<Task, 'widget'>,
): Decline | undefined {
  if (request.decline) return readDecline(request.answer) ?? { declined: true };
  return todo?.widget?.type === 'app' ? undefined : readDecline(request.answer);
}

/** An answer with what was written beside it, as the part of it that its asker reads. */
export function answerWithNote(answer: unknown, note?: string): unknown {
  if (!note) return answer ?? { done: true };
  const decline = readDecline(answer);
  return decline
    ? { reason: note, ...decline }
    : { note, ...(answer === undefined ? { done: true } : answerFields(answer)) };
}

/** What somebody wrote with their answer. */
export function wordsOfAnswer(answer: unknown): string {
  return readDecline(answer)?.reason ?? trimmed(answerFields(answer).note);
}

export function declineText(reason = ''): string {
  return reason.trim() ? `I can't do this: ${reason.trim()}` : "I can't do this.";
}
