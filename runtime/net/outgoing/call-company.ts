import { type ErrorCode, isErrorCode, OstrelError, systemErrorCode } from '../../../common/errors.ts';
import { asObject, asText, isPlainObject, tryParseJson } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { isTimedOut, timeLimit } from '../../../common/time/time-limit.ts';
import { runningCompany } from '../../../machine/companies/running-company.ts';
import { bytesWithin } from './bytes-within.ts';
import { streamFetch } from './stream-fetch.ts';

/** A tool's result with its pictures, and then some. */
const maxAnswerBytes = 64 * mebibyte;

interface CallOptions {
  signal?: AbortSignal;
  /** Without it the call may take as long as it needs: it may wait for the person. */
  timeoutMs?: number;
}

/** Calls a method of another company on this PC, as a script there. `reachable: false` says that nothing ran. */
export async function callCompany(
  folder: string,
  method: string,
  params: object,
  { signal, timeoutMs }: CallOptions = {},
): Promise<unknown> {
  const launch = runningCompany(folder);
  if (!launch) {
    nothingRan('That company does not run right now, so nothing ran there. It runs once it is opened (profile menu).');
  }
  const limit = timeoutMs === undefined ? signal : timeLimit(timeoutMs, signal);
  const failed = (text: string) => (error: unknown) => {
    if (limit && isTimedOut(limit)) throw new OstrelError('timeout', 'That company did not answer in time.');
    if (signal?.aborted) throw new OstrelError('cancelled', 'Stopped.');
    if (systemErrorCode(error) === 'ECONNREFUSED') {
      nothingRan('That company does not take calls right now, so nothing ran there.');
    }
    throw new OstrelError('unavailable', text, { cause: error });
  };
  const response = await streamFetch(`http://127.0.0.1:${launch.port}/rpc`, {
    method: 'POST',
    headers: { authorization: `Bearer ${launch.token}`, 'content-type': 'application/json' },
    body: JSON.stringify({ id: 1, method, params }),
    signal: limit,
  }).catch(failed('The call into that company broke off.'));
  const bytes = await bytesWithin(response.body ?? [], undefined, maxAnswerBytes).catch(
    failed('The answer from that company broke off.'),
  );
  return readAnswer(bytes?.toString() ?? '');
}

function readAnswer(text: string): unknown {
  const answer = tryParseJson(text);
  if (isPlainObject(answer) && 'result' in answer) return answer.result;
  const { code, message, details } = asObject(asObject(answer).error);
  const known: ErrorCode = isErrorCode(code) ? code : 'internal';
  throw new OstrelError(known, asText(message) || 'That company sent no readable answer.', {
    details: isPlainObject(details) ? details : undefined,
  });
}

function nothingRan(text: string): never {
  throw new OstrelError('unavailable', text, { details: { reachable: false } });
}
