import { textOrUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';

const maxTranscriptChars = 100_000;

export function noUsableText(): OstrelError {
  return new OstrelError('unavailable', 'The transcription returned no usable text.');
}

export function usableText(text: string): string {
  if (text.length > maxTranscriptChars || text.includes('\0')) throw noUsableText();
  return text;
}

/** `text` stands for a failure that has no words for people. */
export function worded(error: unknown, text = 'The transcription failed.'): OstrelError {
  return error instanceof OstrelError ? error : new OstrelError('unavailable', text, { cause: error });
}

export function withDetails(error: unknown, more: JsonObject): OstrelError {
  const { code, message, retryAfterMs, details } = worded(error);
  return new OstrelError(code, message, { retryAfterMs, details: { ...more, ...details } });
}

/** The hearing failed after a request that may have cost money. Only a person or an agent may ask for another. */
export function mayBeBilled(error: unknown): boolean {
  return error instanceof OstrelError && error.details?.mayBeBilled === true;
}

/** Who could hear a recording that stays at home, if the person lets them. */
export function hearerElsewhere(error: unknown): string | undefined {
  return error instanceof OstrelError ? textOrUndefined(error.details?.elsewhere) : undefined;
}

export function hearingRetryable(error: unknown): boolean {
  const passes =
    error instanceof OstrelError && ['conflict', 'unavailable', 'timeout', 'rate_limited'].includes(error.code);
  return passes && !mayBeBilled(error);
}
