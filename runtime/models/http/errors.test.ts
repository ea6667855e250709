import { expect, test } from 'vitest';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import { accountErrorKind } from '../accounts/marks/account-error-kind.ts';
import { contextSizeError, type LocalServerKind, localServerKind } from './context-size-error.ts';
import { errorFromResponse, errorInAnswer } from './error-from-response.ts';
import { unreachableError } from './post-model-json.ts';
import { quotaDetails, rateLimitError } from './rate-limit-error.ts';
import { refusalByPlan } from './refused-model.ts';
import { statusError } from './status-error.ts';

/** Noon in Los Angeles. */
const now = Date.parse('2026-01-15T20:00:00Z');
const usedUp = 'Rate limit reached for model `llama-3` in organization `org_1` service tier `on_demand`';
const capped = 'You have reached your specified API usage limits.';
const tooLarge =
  'Request too large for model `a` on tokens per minute (TPM): Limit 8000, Requested 21000, please reduce.';

test.each([
  ['Please try again in 1m30.5s.', 90_500, undefined],
  ['Resets after 2 hours, 1 min and 250ms', 2 * hourMs + 60_250, undefined],
  ['"retryDelay": "17s"', 17_000, undefined],
  ['Retry in 3 months', undefined, undefined],
  ['Retry in 200 hours', undefined, undefined],
  ['GenerateRequestsPerDayPerProjectPerModel, retry in 20s', 12 * hourMs, true],
  ['Daily limit, retry after 2 hours', 2 * hourMs, false],
  [`${usedUp} on tokens per day (TPD): Limit 100, Used 99, Requested 2. Please try again in 7m12s.`, 432_000, true],
])('the limit text %j', (text, wait, perModel) => {
  const error = rateLimitError(text, now);
  const quota = perModel === undefined ? undefined : { daily: true, perModel, resetsAt: now + wait! };
  expect([error.retryAfterMs, quotaDetails(error)]).toEqual([wait, quota]);
});

test.each<[number, unknown, Record<string, string>, object]>([
  [429, 'RPD', { 'retry-after': '30' }, { retryAfterMs: 30_000, details: { quota: { daily: true } } }],
  [429, '', { 'retry-after-ms': '-5', 'retry-after': '30' }, { retryAfterMs: 0 }],
  [429, '', { 'retry-after': 'Thu, 15 Jan 2026 21:00:00 GMT' }, { retryAfterMs: hourMs }],
  [429, { error: { code: 'insufficient_quota' } }, {}, { retryAfterMs: dayMs }],
  [400, { error: { message: 'Your credit balance is too low to go on' } }, {}, { code: 'rate_limited' }],
  [400, { error: 'Incorrect API key provided: x' }, {}, { code: 'unavailable' }],
  [400, { error: { message: 'Incorrect API key provided: x' } }, {}, { code: 'bad_request' }],
  [403, '', {}, { code: 'forbidden' }],
  [
    403,
    { code: 'x', error: 'Your team has used all available credits or reached its monthly spending limit.' },
    {},
    { code: 'rate_limited', retryAfterMs: dayMs },
  ],
  [
    400,
    { error: { message: `${capped} You will regain access on 2026-01-15 at 23:00 UTC.` } },
    {},
    { code: 'rate_limited', retryAfterMs: 3 * hourMs },
  ],
  [400, { error: { message: capped } }, {}, { code: 'rate_limited', retryAfterMs: dayMs }],
  [
    403,
    { error: { message: 'Key limit exceeded (total limit).' } },
    {},
    { retryAfterMs: dayMs, details: { unpaid: 'cap' } },
  ],
  [
    413,
    { error: { message: tooLarge } },
    {},
    { message: expect.stringContaining('8,000 tokens a minute, and this request has 21,000') },
  ],
  [
    400,
    [{ error: { code: 400, message: 'Unknown name', param: 'top_k' } }],
    {},
    { code: 'bad_request', details: { param: 'top_k' } },
  ],
])('status %i with %j and %j', async (status, body, headers, error) => {
  const response = new Response(JSON.stringify(body), { status, headers });
  expect(await errorFromResponse(response, { now })).toMatchObject(error);
});

test.each<[number, unknown, string]>([
  [500, { error: { message: 'model requires more system memory (9.8 GiB) than is available' } }, '(9.8 GiB)'],
  [503, { error: { message: 'Loading\nmodel.' } }, 'Retry later. Its server said: “Loading model”.'],
  [400, { error: `Bad ${'x'.repeat(9000)}` }, '…”.'],
  [404, { error: { message: "model 'llama3.1' not found" } }, 'Download or load it there'],
])('what a server of one’s own says with %i is shown, and that of a service is not', async (status, body, words) => {
  const read = async (isOwn: boolean) => (await errorFromResponse(Response.json(body, { status }), { isOwn })).message;
  expect(await read(true)).toContain(words);
  expect((await read(true)).length).toBeLessThan(400);
  expect(await read(false)).not.toContain(words);
});

test.each<[number, string]>([
  [400, "Invalid 'messages[2].content': The model gpt-5 does not exist."],
  [400, "Unsupported parameter: 'temperature' is not supported with this model, and the model file is not found."],
  [400, 'Cannot parse "Your team has used all available credits or reached its monthly spending limit"'],
  [404, 'No endpoints found that can handle the requested parameters.'],
  [500, 'Failed to parse tool call arguments as JSON: "failed to load model: out of memory"'],
  [503, 'Busy with "Sign in with your API key"'],
])('with %i, %j decides nothing about a model or an account', async (status, message) => {
  const error = await errorFromResponse(Response.json({ error: { message } }, { status }), { isOwn: true });
  const { code, details } = statusError(status);
  expect(error).toMatchObject({ code, message: expect.stringContaining('Its server said') });
  expect(error.details).toEqual(details);
  expect(accountErrorKind({ stop: 'error', error })).toBe(status === 503 ? 'overload' : undefined);
});

test('coding agents word what a plan does not offer in ways of their own', () => {
  const refused = { details: { refused: expect.any(String) } };
  expect(refusalByPlan('model_not_found', '')).toMatchObject(refused);
  expect(refusalByPlan("There's an issue with the selected model (opus). It may not exist.")).toMatchObject(refused);
  expect(refusalByPlan("The 'gpt-6' model is not supported when using Codex with a ChatGPT account.")).toMatchObject(
    refused,
  );
  expect(refusalByPlan(undefined, 'API Error: "model: gpt-6" was in the prompt')).toBeUndefined();
});

test('a server that cannot prove who it is is named, and not taken for one that is off', () => {
  const cause = Object.assign(new Error('self-signed certificate'), { code: 'DEPTH_ZERO_SELF_SIGNED_CERT' });
  const { data } = unreachableError('https://nas.home:8443/v1/models', 'Could not reach it.', cause);
  expect(data.message).toContain('The certificate of nas.home:8443 is not valid.');
  expect(data.details).toBeUndefined();
});

test.each<[unknown, object]>([
  [{ error: { code: 429, message: 'Upstream.' } }, { code: 'rate_limited' }],
  [{ type: 'error', error: { type: 'overloaded_error' } }, { code: 'unavailable' }],
  [{ error: { code: 502, message: 'Gone.' } }, { message: 'The model request failed (HTTP 502).' }],
  [{ object: 'error', code: 'insufficient_quota' }, { retryAfterMs: dayMs }],
  [{ error: 'Something.' }, { message: 'The model could not complete this turn.' }],
])('the error %j within an answer', (data, error) => {
  expect(errorInAnswer(data, { now })).toMatchObject(error);
});

test('an endless error body is read only at its start', async () => {
  const body = new ReadableStream({ pull: (controller) => controller.enqueue(new Uint8Array(1000)) });
  expect((await errorFromResponse(new Response(body, { status: 500 }), { kind: 'vllm' })).code).toBe('internal');
});

test.each<[LocalServerKind, unknown, string]>([
  [
    'compatible',
    { type: 'exceed_context_size_error', n_ctx: 8192, n_prompt_tokens: '20000' },
    'Your local model has a context of 8,192 tokens; this request needs 20,000. Fix: restart llama.cpp with --ctx-size 32768 (or larger).',
  ],
  [
    'llamacpp',
    'request (130000 tokens) exceeds the available context size (4096 tokens), try increasing it',
    'needs 130,000. Fix: restart llama.cpp with a larger --ctx-size.',
  ],
  [
    'lmstudio',
    'Trying to keep the first 5000 tokens when context the overflows. However, the model is loaded with context length of only 4096 tokens',
    'needs 5,000. Fix: reload the model in LM Studio with a context length of 16384 (or larger).',
  ],
  [
    'vllm',
    'The prompt (length 4096) plus the number of requested output tokens (at least 1) is longer than the maximum model length of 4096',
    'needs at least 4,097. Fix: restart vLLM with --max-model-len 16384',
  ],
  [
    'vllm',
    'maximum context length is 8192 tokens. However, your prompt contains 90000 characters',
    '8,192 tokens; this request does not fit.',
  ],
])('an overflow on %s: %j', (kind, error, advice) => {
  expect(contextSizeError({ error }, kind)?.message).toContain(advice);
  expect(contextSizeError({ error }, localServerKind('compatible', 'https://example.org/v1'))).toBeUndefined();
});
