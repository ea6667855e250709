import { isAcpOverload, overloadedText } from '../../../models/accounts/marks/overloads.ts';
import { rateLimitError } from '../../../models/http/rate-limit-error.ts';
import { refusalByPlan } from '../../../models/http/refused-model.ts';
import { engineErrors } from '../../contract/engine-errors.ts';
import type { EngineResult } from '../../contract/engine-request.ts';
import { AcpRpcError, isAcpAuthRequired, isAcpLimit } from '../connection/acp-errors.ts';

export type Ending = Pick<EngineResult, 'stop' | 'error'>;

const stopTexts = new Map<unknown, string>([
  ['max_tokens', 'The answer reached the length limit.'],
  ['max_turn_requests', 'The agent reached its step limit for one turn.'],
  ['refusal', 'The agent refused this request.'],
]);
const sessionGone = /session.*(not found|unknown|does not exist|expired)|unknown session|no such session/i;
const overloadCodes = [502, 503, 504, 529];

export const interrupted: Ending = { stop: 'interrupted', error: engineErrors.cancelled() };

export function acpStopResult(stopReason: unknown): Ending {
  if (stopReason === 'end_turn') return { stop: 'done' };
  if (stopReason === 'cancelled') return interrupted;
  const text = stopTexts.get(stopReason);
  const details = { cutOff: true, ...(stopReason === 'max_turn_requests' && { outOfSteps: true }) };
  return { stop: 'error', error: { ...engineErrors.failed(text), ...(text && { details }) } };
}

/** The turn runner drops the stored session and starts over in a new one. */
export function sessionLost(name: string): Ending {
  const message = `${name} could not continue this session.`;
  return { stop: 'error', error: { code: 'conflict', message, details: { rebase: true } } };
}

export function signedOutText(name: string): string {
  return `${name} is not signed in for this account.`;
}

export function acpFailure(error: unknown, name: string, continued: boolean, now: number): Ending {
  const unavailable = (message: string): Ending => ({ stop: 'error', error: engineErrors.unavailable(message) });
  if (!(error instanceof AcpRpcError)) return { stop: 'error', error: engineErrors.failed() };
  if (isAcpAuthRequired(error)) return unavailable(signedOutText(name));
  if (isAcpLimit(error)) return { stop: 'limit', error: rateLimitError(error.message, now) };
  if (error.kind === 'closed') return { stop: 'error', error: engineErrors.died(name) };
  if (error.kind === 'timeout') return { stop: 'error', error: engineErrors.timeout() };
  if (continued && sessionGone.test(error.message)) return sessionLost(name);
  const refusal = refusalByPlan(error.message);
  if (refusal) return { stop: 'error', error: refusal };
  if (overloadCodes.includes(error.rpcCode) || isAcpOverload(error.message)) return unavailable(overloadedText(name));
  return { stop: 'error', error: engineErrors.failed() };
}
