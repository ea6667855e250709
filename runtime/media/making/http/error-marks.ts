// How far a failed call to a provider got. With a phase the provider may have done and billed the work, so nobody
// tries again blindly. `fallback` without a phase says that nothing was made and another way may help.
import { OstrelError } from '../../../../common/errors.ts';

export type CallPhase = 'sent' | 'answered';

export function phaseDetails(phase: CallPhase): { phase: CallPhase } {
  return { phase };
}

export function errorPhase(error: unknown): CallPhase | undefined {
  const phase = error instanceof OstrelError ? error.details?.phase : undefined;
  return phase === 'sent' || phase === 'answered' ? phase : undefined;
}

export function fallbackUnavailable(text: string): OstrelError {
  return new OstrelError('unavailable', text, { details: { fallback: true } });
}

export function isFallbackError(error: unknown): boolean {
  return error instanceof OstrelError && !errorPhase(error) && error.details?.fallback === true;
}

/** The error's own phase wins. `text` stands for a failure that has no words for people. */
export function withPhase(error: unknown, phase: CallPhase, text: string): OstrelError {
  const details = phaseDetails(errorPhase(error) ?? phase);
  return error instanceof OstrelError
    ? new OstrelError(error.code, error.message, { details })
    : new OstrelError('unavailable', text, { details });
}

export function failedIn(phase: CallPhase, text: string): OstrelError {
  return new OstrelError('unavailable', text, { details: phaseDetails(phase) });
}

export function stoppedError(phase?: CallPhase): OstrelError {
  return new OstrelError('cancelled', 'Stopped.', { details: phase && phaseDetails(phase) });
}

export function timedOutError(what: string, limitMs: number, phase?: CallPhase): OstrelError {
  const seconds = Math.max(1, Math.round(limitMs / 1000));
  return new OstrelError('timeout', `${what} timed out after ${seconds} s.`, { details: phase && phaseDetails(phase) });
}
