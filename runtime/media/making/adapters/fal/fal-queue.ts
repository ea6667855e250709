import { OstrelError } from '../../../../../common/errors.ts';
import { asText, type JsonObject } from '../../../../../common/json.ts';
import { mebibyte } from '../../../../../common/sizes.ts';
import { firstChars } from '../../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../../common/time/durations.ts';
import { timeLimit } from '../../../../../common/time/time-limit.ts';
import { tryParseUrl } from '../../../../../common/web-hosts.ts';
import { discardBody } from '../../../../models/http/read-body.ts';
import type { CallPhase } from '../../http/error-marks.ts';
import { failedIn, withPhase } from '../../http/error-marks.ts';
import type { ProviderCallContext } from '../../http/provider-request.ts';
import { providerRequest } from '../../http/provider-request.ts';
import { readJsonAnswer } from '../adapter-steps.ts';
import { pollUntilDone, retryOnceIfTransient } from '../waiting.ts';

const cancelLimitMs = 3 * secondMs;

interface FalOrder {
  what: string;
  base: string;
  endpoint: string;
  input: JsonObject;
  headers: Record<string, string>;
}

/** Queues a job, waits for it and reads its result. A job that is given up is cancelled. */
export async function runFalJob(
  call: ProviderCallContext,
  order: FalOrder,
): Promise<{ jobId: string; output: JsonObject }> {
  const { what, headers } = order;
  const { jobId, statusUrl, responseUrl, cancelUrl } = await submit(call, order);
  const get = async (url: string, phase: CallPhase) =>
    readJsonAnswer(await providerRequest(call, { what, url, method: 'GET', headers, max: mebibyte }), what, phase);

  const last = await pollUntilDone(call, what, async () => {
    const answer = await get(statusUrl, 'sent');
    if (answer.status === 'COMPLETED') return answer;
    if (answer.status === 'IN_QUEUE' || answer.status === 'IN_PROGRESS') return undefined;
    throw failedIn('sent', `${what} on fal.ai lost track of its job.`);
  }).catch((error) => {
    if (cancelUrl)
      call.fetch(cancelUrl, { method: 'PUT', headers, signal: timeLimit(cancelLimitMs) }).then(discardBody, () => {});
    throw withPhase(error, 'sent', `${what} on fal.ai did not finish.`);
  });

  const result = () => get(responseUrl, 'answered');
  try {
    return { jobId, output: await (last.error ? result() : retryOnceIfTransient(call, what, result)) };
  } catch (error) {
    if (error instanceof OstrelError && error.code === 'bad_request') throw error;
    if (!last.error)
      throw withPhase(error, 'answered', `${what} on fal.ai finished, but its result could not be read.`);
    const type = asText(last.error_type);
    throw new OstrelError(
      'unavailable',
      `${what} failed on fal.ai${/^[a-z][a-z_]{0,40}$/.test(type) ? ` (${type})` : ''}.`,
    );
  }
}

async function submit(call: ProviderCallContext, { what, base, endpoint, input, headers }: FalOrder) {
  const secondsLeft = Math.max(1, Math.floor((call.deadlineMs - call.clock.now()) / secondMs));
  const answer = await providerRequest(call, {
    what,
    url: `${base}/${endpoint.split('/').map(encodeURIComponent).join('/')}`,
    json: input,
    headers: {
      ...headers,
      'X-Fal-Request-Start-Timeout': String(secondsLeft),
      'X-Fal-Object-Lifecycle-Preference': JSON.stringify({ expiration_duration_seconds: 3600 }),
    },
    max: mebibyte,
  });
  const job = readJsonAnswer(answer, what, 'sent');
  // The key goes to these links, so they must lead to the account's own server.
  const [statusUrl, responseUrl, cancelUrl] = [job.status_url, job.response_url, job.cancel_url].map((link) => {
    const url = tryParseUrl(asText(link));
    return url?.origin === new URL(base).origin ? url.href : undefined;
  });
  const jobId = firstChars(asText(job.request_id), 100);
  if (jobId && statusUrl && responseUrl) return { jobId, statusUrl, responseUrl, cancelUrl };
  throw failedIn('sent', `${what} on fal.ai returned an unusable job.`);
}
