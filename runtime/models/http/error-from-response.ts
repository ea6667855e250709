import { dropUndefined } from '../../../common/columns.ts';
import type { ErrorData } from '../../../common/errors.ts';
import { tryParseJson } from '../../../common/json.ts';
import { engineErrors } from '../../engines/contract/engine-errors.ts';
import { contextSizeError, type LocalServerKind, overflowDetails } from './context-size-error.ts';
import { rateLimitError, retryAfterMs } from './rate-limit-error.ts';
import { discardBody, readErrorBody } from './read-body.ts';
import { creditUsedUpError, statusError } from './status-error.ts';

const overflowStatuses = [400, 413, 422, 500];
const creditUsedUp =
  /"code"\s*:\s*"(?:insufficient_quota|credit_balance_exhausted)"|"message"\s*:\s*"Your credit balance is too low/;
/** Some providers answer a bad key with 400. */
const badKey =
  /"reason"\s*:\s*"API_KEY_INVALID"|"message"\s*:\s*"(?:Please pass a valid API key|Invalid Auth key|API key (?:not valid|expired))|"error"\s*:\s*"Incorrect API key provided/;

/** What a failed answer means. The provider's own words never reach the result: they may quote the key or the prompt. */
export async function errorFromResponse(
  response: Response,
  kind?: LocalServerKind,
  now = Date.now(),
): Promise<ErrorData> {
  const { status } = response;
  const mayOverflow = kind !== undefined && overflowStatuses.includes(status);
  if (status !== 400 && status !== 429 && !mayOverflow) {
    await discardBody(response);
    return statusError(status);
  }
  const body = await readErrorBody(response);
  if (creditUsedUp.test(body)) return creditUsedUpError();
  if (status === 400 && badKey.test(body)) return statusError(401);
  if (status !== 429) {
    const parsed = tryParseJson(body);
    return (
      contextSizeError(parsed, kind) ?? dropUndefined({ ...statusError(status), details: overflowDetails(parsed) })
    );
  }
  const stated = rateLimitError(body, now);
  return engineErrors.limit(retryAfterMs(response, now) ?? stated.retryAfterMs, stated.details);
}
