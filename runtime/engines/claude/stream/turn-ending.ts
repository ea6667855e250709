import { dropUndefined } from '../../../../common/columns.ts';
import type { ErrorData } from '../../../../common/errors.ts';
import { isClaudeOverload, overloadedText } from '../../../models/accounts/marks/overloads.ts';
import { refusalByPlan } from '../../../models/http/refused-model.ts';
import { engineErrors } from '../../contract/engine-errors.ts';
import type { EngineRequest, EngineResult } from '../../contract/engine-request.ts';
import { billingError } from '../../shared/billing-error.ts';
import type { ClaudeStreamParser } from './stream-parser.ts';
import type { ClaudeTurnState } from './turn-state.ts';
import { billing, limited, signedOut } from './turn-state.ts';

export type Ending = Pick<EngineResult, 'stop' | 'error'>;

export function failedWith(error: ErrorData): Ending {
  return { stop: 'error', error };
}

export const interrupted: Ending = { stop: 'interrupted', error: engineErrors.cancelled() };

export const stoppedUnexpectedly = failedWith(engineErrors.died('Claude Code'));

/** How a turn ends that its account could not serve. */
export function accountFailure(state: ClaudeTurnState, now: number): Ending | undefined {
  if (limited(state)) {
    return { stop: 'limit', error: engineErrors.limit(state.resetsAt && Math.max(0, state.resetsAt - now)) };
  }
  if (billing(state)) return failedWith(billingError('Anthropic', state.errorText || state.text));
  if (!signedOut(state)) return undefined;
  return failedWith(engineErrors.unavailable('Claude Code is not signed in for this account.'));
}

/** How a turn ends whose result line says nothing of its account or its session. */
export function plainEnding({ isError, assistantError, errorText = '' }: ClaudeTurnState): Ending {
  if (!isError) return { stop: 'done' };
  const refusal = refusalByPlan(assistantError, errorText);
  if (refusal) return failedWith(refusal);
  const isOverload = isClaudeOverload(assistantError, errorText);
  return failedWith(isOverload ? engineErrors.unavailable(overloadedText('Anthropic')) : engineErrors.failed());
}

/** What a turn gives however it ended. */
export function turnOutput(parser: ClaudeStreamParser, { outputSchema }: EngineRequest): Omit<EngineResult, 'stop'> {
  const { usage, contextTokens, structured } = parser.state;
  return dropUndefined({ text: parser.answer(), usage, contextTokens, structured: outputSchema && structured });
}
