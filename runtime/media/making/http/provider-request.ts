import { OstrelError } from '../../../../common/errors.ts';
import { type JsonObject, wellFormedJson } from '../../../../common/json.ts';
import { baseType } from '../../../../common/media/mime-type.ts';
import type { Clock } from '../../../../common/time/clock.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import { readErrorBody } from '../../../models/http/read-body.ts';
import { refusalIn } from '../../../models/http/refusal-in.ts';
import { refusalOfModel } from '../../../models/http/refused-model.ts';
import { mayHaveBeenSent } from '../../../net/outgoing/may-have-been-sent.ts';
import type { ModelFetch } from '../../../net/outgoing/stream-fetch.ts';
import { type CallPhase, failedIn, fallbackUnavailable, stoppedError, timedOutError } from './error-marks.ts';
import { readCapped } from './read-capped.ts';
import { sendRequest } from './send-request.ts';

const maxRedirects = 10;

export interface ProviderCallContext {
  /** `modelFetch`, which has no time limit of its own and follows no redirect. */
  fetch: ModelFetch;
  clock: Clock;
  /** Of the whole job. */
  signal?: AbortSignal;
  /** The time by which the job must be done. */
  deadlineMs: number;
  /** Runs right before each POST, and throws where it would be paid use that is off. */
  beforeDispatch?(): void;
}

export interface ProviderRequest {
  /** The job as people read it, such as "Image generation". */
  what: string;
  url: string;
  method?: 'POST' | 'GET' | 'PUT';
  json?: JsonObject;
  body?: Uint8Array;
  headers?: Record<string, string>;
  follow?: boolean;
  /** The most bytes of the answer. */
  max: number;
}

export interface ProviderAnswer {
  raw: Buffer;
  /** Without parameters, in lower case. */
  type: string;
  status: number;
  headers: Headers;
}

/** One request to a media provider. Its failures have words for the person, and say how far the request got. */
export async function providerRequest(call: ProviderCallContext, request: ProviderRequest): Promise<ProviderAnswer> {
  const { what, url, method = 'POST', json, follow, max } = request;
  if (call.signal?.aborted) throw stoppedError();
  if (method === 'POST') call.beforeDispatch?.();

  const job = what.toLowerCase();
  const leftMs = Math.max(1, call.deadlineMs - call.clock.now());
  const deadline = new AbortController();
  const timer = unrefTimers.set(() => deadline.abort(), leftMs);
  const signal = AbortSignal.any(call.signal ? [call.signal, deadline.signal] : [deadline.signal]);
  const cutOff = (phase: CallPhase) =>
    deadline.signal.aborted ? timedOutError(what, leftMs, phase) : stoppedError(phase);
  const headers = { ...(json && { 'content-type': 'application/json' }), ...request.headers };
  const init = { method, headers, body: json ? wellFormedJson(json) : request.body, signal };
  try {
    const response = await sendRequest(call.fetch, url, init, follow ? maxRedirects : 0).catch((error) => {
      if (signal.aborted) throw cutOff('sent');
      throw method === 'POST' && mayHaveBeenSent(error)
        ? failedIn('sent', `The connection to the ${job} service broke off after the request was sent.`)
        : fallbackUnavailable(`Could not reach the ${job} service.`);
    });
    if (!response.ok) {
      const body = await readErrorBody(response);
      throw providerStatusError(response.status, what, { body, now: call.clock.now() });
    }
    const raw = await readCapped(response, max, what, signal).catch((error) => {
      if (signal.aborted) throw cutOff('answered');
      throw error instanceof OstrelError ? error : failedIn('answered', `The ${job} answer broke off.`);
    });
    const type = baseType(response.headers.get('content-type') ?? '');
    return { raw, type, status: response.status, headers: response.headers };
  } finally {
    unrefTimers.clear(timer);
  }
}

/** A provider's own words may repeat the key or the prompt: they are judged and never shown. */
function providerStatusError(status: number, what: string, { body, now }: { body: string; now: number }): OstrelError {
  const job = what.toLowerCase();
  const known = refusalIn(body, now);
  if (known) {
    const { code, message, retryAfterMs, details } = known;
    const fallback = code === 'rate_limited' || refusalOfModel(known) !== undefined;
    return new OstrelError(code, message, { retryAfterMs, details: { ...details, ...(fallback && { fallback }) } });
  }
  switch (status) {
    case 401:
    case 403:
      return fallbackUnavailable(`The provider rejected the ${job} account. Reconnect it in Settings › Models.`);
    case 404:
      return fallbackUnavailable(`The ${job} model or endpoint was not found (HTTP 404). Choose another model.`);
    case 402:
      return fallbackUnavailable(
        `The ${job} account has no credit left (HTTP 402). Top it up or choose another model.`,
      );
    case 429:
      return new OstrelError('rate_limited', `The ${job} limit of the provider was reached. Try again later.`, {
        details: { fallback: true },
      });
    case 400:
    case 422:
      return new OstrelError(
        'bad_request',
        `The ${job} model did not accept the request (HTTP ${status}). Rephrase it or choose another model.`,
      );
    default:
      return new OstrelError('unavailable', `${what} failed (HTTP ${status}).`);
  }
}
