import { dropUndefined } from '../../../common/columns.ts';
import type { ErrorData } from '../../../common/errors.ts';
import { type JsonObject, tryParseJson } from '../../../common/json.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { engineErrors } from '../../engines/contract/engine-errors.ts';
import { contextSizeError, type LocalServerKind, overflowDetails } from './context-size-error.ts';
import { knownRefusal, type OwnServer } from './known-refusals.ts';
import { readProviderError } from './provider-error.ts';
import { rateLimitError, retryAfterMs } from './rate-limit-error.ts';
import { readErrorBody } from './read-body.ts';
import { statusError } from './status-error.ts';

const maxWords = 200;
const serverSaid = ' Its server said: ';
const overflowStatuses = [400, 413, 422, 500];
/** Some providers answer a bad key with 400. */
const badKey =
  /"reason"\s*:\s*"API_KEY_INVALID"|"message"\s*:\s*"(?:Please pass a valid API key|Invalid Auth key|API key (?:not valid|expired))|"error"\s*:\s*"Incorrect API key provided/;

interface Asked {
  /** Makes a context overflow into advice for that server. */
  kind?: LocalServerKind;
  /** The server is the person's own, so what it said is shown. A service's words never are: they may quote the prompt. */
  isOwn?: boolean;
  now?: number;
}

/** What a failed answer means. */
export async function errorFromResponse(
  response: Response,
  { now = Date.now(), ...asked }: Asked = {},
): Promise<ErrorData> {
  const body = await readErrorBody(response);
  return errorOfStatus(response.status, body, { ...asked, now, waitMs: retryAfterMs(response, now) });
}

/** The same for an error that came in an answer with status 200, as its body or within its stream. */
export function errorInAnswer(data: unknown, { now = Date.now(), ...asked }: Asked = {}): ErrorData {
  return errorOfStatus(readProviderError(data)?.status, JSON.stringify(data), { ...asked, now });
}

interface Circumstances extends Asked {
  now: number;
  waitMs?: number;
}

function errorOfStatus(
  status: number | undefined,
  body: string,
  { kind, isOwn, now, waitMs }: Circumstances,
): ErrorData {
  const parsed = tryParseJson(body);
  const said = readProviderError(parsed);
  const param = said?.param || undefined;
  const own = isOwn ? { words: brief(said?.message ?? '', maxWords).replace(/\.$/, '') } : undefined;
  const known = said && knownRefusal(said, { now, own });
  if (known) return withDetails(known, { param });
  if (status === 401 || (status === 400 && badKey.test(body))) return statusError(401);
  if (status === 429) {
    const stated = rateLimitError(body, now);
    return engineErrors.limit(waitMs ?? stated.retryAfterMs, stated.details);
  }
  const general = withWords(status ? statusError(status) : engineErrors.failed(), own);
  const mayOverflow = !status || status === 400 || (kind && overflowStatuses.includes(status));
  if (!mayOverflow) return general;
  return contextSizeError(parsed, kind) ?? withDetails(general, { ...overflowDetails(parsed), param });
}

function withWords(error: ErrorData, own: OwnServer | undefined): ErrorData {
  return own?.words ? { ...error, message: `${error.message}${serverSaid}“${own.words}”.` } : error;
}

/** The message without what its server said, which may quote anything. */
export function withoutServersWords({ message }: Pick<ErrorData, 'message'>): string {
  return message.split(serverSaid, 1)[0] ?? '';
}

function withDetails(error: ErrorData, more: JsonObject): ErrorData {
  const details: JsonObject = dropUndefined({ ...error.details, ...more });
  return Object.keys(details).length > 0 ? { ...error, details } : error;
}
