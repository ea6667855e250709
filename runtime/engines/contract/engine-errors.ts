import { dropUndefined } from '../../../common/columns.ts';
import { type ErrorData, OstrelError } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { ModelCallError } from '../../../common/models/model-call-error.ts';
import type { EngineResult } from './engine-request.ts';

/** The failures that all engines share. Failover reads their codes and wording. */
export const engineErrors = {
  unavailable: (message: string): ErrorData => ({ code: 'unavailable', message }),
  /** Nothing was asked: no account can run the turn now. */
  noModel: (message: string): ErrorData => ({ code: 'unavailable', message, details: { noModel: true } }),
  /** A program's end says nothing about its account, which therefore does not cool. */
  died: (name: string): ErrorData => ({
    code: 'unavailable',
    message: `${name} stopped unexpectedly.`,
    details: { local: true },
  }),
  limit: (retryAfterMs?: number, details?: JsonObject): ErrorData =>
    dropUndefined({
      code: 'rate_limited',
      message: 'The usage limit of this account was reached.',
      retryAfterMs,
      details,
    }),
  failed: (message = 'The model could not complete this turn.'): ErrorData => ({ code: 'internal', message }),
  /** The work may still get on in another turn. */
  outOfSteps: (message = 'The model used too many tool calls in one turn.'): ErrorData => ({
    code: 'internal',
    message,
    details: { outOfSteps: true },
  }),
  cancelled: (): ErrorData => ({ code: 'cancelled', message: 'The turn was stopped.' }),
  timeout: (): ErrorData => ({ code: 'timeout', message: 'The engine did not respond in time.' }),
  folder: (kind: string): ErrorData => ({
    code: 'conflict',
    message: `The working folder of this ${kind} session changed.`,
    details: { rebase: true, folder: true },
  }),
};

/** How a turn ends that failed with `thrown`. After an abort, whatever was thrown is only its consequence. */
export function turnStop(thrown: unknown, signal: AbortSignal): { stop: EngineResult['stop']; error: ErrorData } {
  const error = signal.aborted ? engineErrors.cancelled() : (modelErrorData(thrown) ?? engineErrors.failed());
  if (error.code === 'cancelled') return { stop: 'interrupted', error };
  return { stop: error.code === 'rate_limited' ? 'limit' : 'error', error };
}

/** Nothing for a failure that was not worded for people. */
export function modelErrorData(thrown: unknown): ErrorData | undefined {
  if (thrown instanceof ModelCallError) return thrown.data;
  return thrown instanceof OstrelError ? thrown.toData() : undefined;
}

/** A rebuilt session that fails at once is not trusted again. */
export function rebuiltFailure(result: EngineResult): EngineResult {
  if (result.stop !== 'error' || result.error?.code !== 'internal') return result;
  const details = { rebase: true, rebuild: 'failed', cause: result.error.message };
  const error = { code: 'conflict', message: 'The rebuilt session could not continue.', details } as const;
  return { ...result, session: undefined, error };
}
