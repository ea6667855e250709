import type { ErrorData } from '../../../../common/errors.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asObject, asText, tryParseJson } from '../../../../common/json.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { isCodexOverload, overloadedText } from '../../../models/accounts/marks/overloads.ts';
import { readProviderError } from '../../../models/http/provider-error.ts';
import { refusalByPlan } from '../../../models/http/refused-model.ts';
import { engineErrors } from '../../contract/engine-errors.ts';
import type { EngineResult } from '../../contract/engine-request.ts';
import { billingError, isBillingText } from '../../shared/billing-error.ts';
import type { TranscriptReader } from './transcript-reader.ts';

type Stop = Pick<EngineResult, 'stop' | 'error'>;

export interface TurnEnd {
  /** Codex's own, or "closed" when its process has gone. */
  status: string;
  error?: JsonObject;
}

interface Circumstances extends Pick<TranscriptReader, 'hostMissing' | 'hostFull'> {
  aborted: boolean;
  /** For how long a helper's model sent nothing. */
  silentMs?: number;
}

export function failedWith(error: ErrorData): Stop {
  return { stop: 'error', error };
}

export function stopped(): Stop {
  return { stop: 'interrupted', error: engineErrors.cancelled() };
}

export function lostSession(message: string): Stop {
  return failedWith({ code: 'conflict', message, details: { rebase: true } });
}

export function codexTurnStop(
  { status, error }: TurnEnd,
  { hostMissing, hostFull, aborted, silentMs }: Circumstances,
): Stop {
  if (hostMissing !== undefined) {
    const program = hostMissing || 'its helper codex-code-mode-host.exe';
    return unavailable(`Codex cannot run tools on this PC: it could not start ${program}. Update or reinstall Codex.`, {
      codeHost: true,
    });
  }
  if (hostFull) {
    return unavailable(
      'Codex could not run the script: its code mode was full of unfinished scripts (heavy load). Tamsel restarts Codex for this account – the step runs again by itself.',
      { codeCells: true },
    );
  }
  if (status === 'completed') return { stop: 'done' };
  if (silentMs) return failedWith({ code: 'timeout', message: `The model sent nothing for ${silentMs / secondMs} s.` });
  if (status === 'interrupted' || aborted) return stopped();
  // The end of a process says nothing about its account, which must not cool for it.
  if (status === 'closed') return unavailable('The Codex connection closed.', { local: true });
  return modelFailure(error?.codexErrorInfo, asText(error?.message));
}

function modelFailure(info: unknown, message: string): Stop {
  // With an API key, Codex hands on only the status of a refusal.
  const status = asObject(Object.values(asObject(info))[0]).httpStatusCode;
  if (info === 'usageLimitExceeded' || info === 'rateLimitExceeded' || status === 429) {
    return { stop: 'limit', error: engineErrors.limit(undefined, { reason: asText(info) || 'rateLimitExceeded' }) };
  }
  if (info === 'unauthorized' || status === 401) return unavailable('Codex is not signed in for this account.');
  if (isBillingText(message) || /payment|billing/i.test(asText(info)))
    return failedWith(billingError('OpenAI', message));
  if (info === 'contextWindowExceeded') return lostSession('The conversation is too long for this session.');
  // It hands on the body of the answer.
  const refusal = refusalByPlan(readProviderError(tryParseJson(message))?.message ?? message);
  if (refusal) return failedWith(refusal);
  return isCodexOverload(info) ? unavailable(overloadedText('OpenAI')) : failedWith(engineErrors.failed());
}

function unavailable(message: string, details?: JsonObject): Stop {
  return failedWith({ ...engineErrors.unavailable(message), ...(details && { details }) });
}
