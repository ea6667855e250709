import type { ErrorData } from '../../../common/errors.ts';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import { engineErrors } from '../../engines/contract/engine-errors.ts';

export function statusError(status: number): ErrorData {
  switch (status) {
    case 401:
      return engineErrors.unavailable(
        'The provider did not accept this API key. Add a working key in Settings › Models.',
      );
    case 402:
      return {
        code: 'rate_limited',
        message:
          'The credit of this key is used up (HTTP 402). Top it up; until then another model goes on, where there is one.',
        retryAfterMs: 6 * hourMs,
        details: { unpaid: 'credit' },
      };
    case 403:
      return {
        code: 'forbidden',
        message:
          'The provider denied access to this model or request (HTTP 403). Check model permissions or paid-credit requirements; this does not establish that the API key is invalid.',
      };
    case 429:
      return engineErrors.limit();
    case 400:
    case 404:
    case 422:
      return { code: 'bad_request', message: 'The model did not accept this request. Retry, or choose another model.' };
    case 503:
    case 529:
      return engineErrors.unavailable('The provider is overloaded. Retry later.');
    default:
      return engineErrors.failed(`The model request failed (HTTP ${status}).`);
  }
}

export function creditUsedUpError(): ErrorData {
  return {
    code: 'rate_limited',
    message: 'The credit of this key is used up. Top it up; until then another model goes on, where there is one.',
    retryAfterMs: dayMs,
    details: { unpaid: 'credit' },
  };
}
