import { expect, test } from 'vitest';
import { systemClock } from '../../../../common/time/clock.ts';
import type { MediaAnswer } from '../../../../fakes/media-provider/media-provider.ts';
import { testMediaProvider } from '../../../../tests/support/test-media-provider.ts';
import { streamFetch } from '../../../net/outgoing/stream-fetch.ts';
import type { CallPhase } from './error-marks.ts';
import { errorPhase, isFallbackError } from './error-marks.ts';
import type { ProviderCallContext, ProviderRequest } from './provider-request.ts';
import { providerRequest } from './provider-request.ts';

const what = 'Image generation';
const callWithin = (ms: number, more: Partial<ProviderCallContext> = {}) => ({
  fetch: streamFetch,
  clock: systemClock,
  deadlineMs: Date.now() + ms,
  ...more,
});

test.each<[string, MediaAnswer | 'closed', Partial<ProviderRequest>, string, CallPhase | 'fallback' | undefined]>([
  ['no server', 'closed', {}, 'Could not reach the image generation service.', 'fallback'],
  ['a reset after a POST', 'reset', {}, 'broke off after the request was sent.', 'sent'],
  ['a reset after a GET', 'reset', { method: 'GET' }, 'Could not reach', 'fallback'],
  ['a key that is no header', {}, { headers: { key: 'a\nb' } }, 'Could not reach', 'fallback'],
  ['a redirect', { status: 307, headers: { location: '/elsewhere' } }, {}, 'Could not reach', 'fallback'],
  ['a refused key', { status: 401 }, {}, 'rejected the image generation account', 'fallback'],
  ['a limit', { status: 429 }, {}, 'limit of the provider was reached', 'fallback'],
  ['a refused prompt', { status: 400, json: 'its own words' }, {}, 'did not accept the request (HTTP 400)', undefined],
  [
    'a model for others',
    { status: 403, json: { error: { message: 'Your organization must be verified to use the model `gpt-image-1`.' } } },
    {},
    'only to verified organisations',
    'fallback',
  ],
  [
    'a picture that its rules forbid',
    { status: 400, json: { error: { message: 'Rejected: own words.', code: 'moderation_blocked' } } },
    {},
    'Word it differently',
    undefined,
  ],
  ['a failing server', { status: 503 }, {}, 'Image generation failed (HTTP 503).', undefined],
  ['a length over the cap', { headers: { 'content-length': '101' } }, {}, 'answer is too large.', 'answered'],
  ['a stream over the cap', { bytes: Buffer.alloc(101) }, {}, 'answer is too large.', 'answered'],
  ['a cut answer', { headers: { 'content-length': '50', connection: 'close' } }, {}, 'answer broke off.', 'answered'],
])('%s says how far the request got', async (_, answer, request, words, mark) => {
  const provider = await testMediaProvider();
  if (answer === 'closed') provider.close();
  else provider.answer(/./, answer);
  const error = await providerRequest(callWithin(20_000), { what, url: provider.baseUrl, max: 100, ...request }).catch(
    (error) => error,
  );
  expect(error.message).toContain(words);
  expect(isFallbackError(error) ? 'fallback' : errorPhase(error)).toBe(mark);
  expect(provider.requests.length).toBeLessThan(2);
});

test('the deadline and a stop end a request that hangs, and neither rules out that it was billed', async () => {
  const provider = await testMediaProvider();
  const request = { what, url: provider.baseUrl, max: 100 };
  provider.answer(/./, 'hang', 'hang');
  const stop = new AbortController();
  const stopped = providerRequest(callWithin(20_000, { signal: stop.signal }), request);
  await expect.poll(() => provider.requests.length).toBe(1);
  stop.abort();
  await expect(stopped).rejects.toMatchObject({ message: 'Stopped.', details: { phase: 'sent' } });
  await expect(providerRequest(callWithin(-5), request)).rejects.toMatchObject({
    message: 'Image generation timed out after 1 s.',
    details: { phase: 'sent' },
  });
});
