import { dropUndefined } from '../../../common/columns.ts';
import type { ErrorData } from '../../../common/errors.ts';
import { type JsonObject, tryParseJson } from '../../../common/json.ts';
import { engineErrors } from '../../engines/contract/engine-errors.ts';
import { contextSizeError, type LocalServerKind, overflowDetails } from './context-size-error.ts';
import { knownRefusal } from './known-refusals.ts';
import { readProviderError } from './provider-error.ts';
import { rateLimitError, retryAfterMs } from './rate-limit-error.ts';
import { readErrorBody } from './read-body.ts';
import { statusError } from './status-error.ts';

const overflowStatuses = [400, 413, 422, 500];
/** Some providers answer a bad key with 400. */
const badKey =
  /"reason"\s*:\s*"API_KEY_INVALID"|"message"\s*:\s*"(?:Please pass a valid API key|Invalid Auth key|API key (?:not valid|expired))|"error"\s*:\s*"Incorrect API key provided/;

/** What a failed answer means. The provider's own words never reach the result: they may quote the key or the prompt. */
export async function errorFromResponse(
  response: Response,
  kind?: LocalServerKind,
  now = Date.now(),
): Promise<ErrorData> {
  const body = await readErrorBody(response);
  return errorOfStatus(response.status, body, { kind, now, waitMs: retryAfterMs(response, now) });
}

/** The same for an error that came in an answer with status 200, as its body or within its stream. */
export function errorInAnswer(data: unknown, kind?: LocalServerKind, now = Date.now()): ErrorData {
  return errorOfStatus(readProviderError(data)?.status, JSON.stringify(data), { kind, now });
}

interface Circumstances {
  /** Makes a context overflow into advice for that server. */
  kind?: LocalServerKind;
  now: number;
  waitMs?: number;
}

function errorOfStatus(status: number | undefined, body: string, { kind, now, waitMs }: Circumstances): ErrorData {
  const parsed = tryParseJson(body);
  const said = readProviderError(parsed);
  const param = said?.param || undefined;
  const known = said && knownRefusal(said, now);
  if (known) return withDetails(known, { param });
  if (status === 400 && badKey.test(body)) return statusError(401);
  if (status === 429) {
    const stated = rateLimitError(body, now);
    return engineErrors.limit(waitMs ?? stated.retryAfterMs, stated.details);
  }
  const general = status ? statusError(status) : engineErrors.failed();
  const mayOverflow = !status || status === 400 || (kind && overflowStatuses.includes(status));
  if (!mayOverflow) return general;
  return contextSizeError(parsed, kind) ?? withDetails(general, { ...overflowDetails(parsed), param });
}

function withDetails(error: ErrorData, more: JsonObject): ErrorData {
  const details: JsonObject = dropUndefined({ ...error.details, ...more });
  return Object.keys(details).length > 0 ? { ...error, details } : error;
}
