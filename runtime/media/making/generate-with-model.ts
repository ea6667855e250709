import { OstrelError } from '../../../common/errors.ts';
import { assertPaidUseAllowed } from '../../../common/models/accounts/paid-use.ts';
import { raceAbort } from '../../../common/race-abort.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { modelFetch } from '../../net/outgoing/model-fetch.ts';
import type { ModelFetch } from '../../net/outgoing/stream-fetch.ts';
import type { Services } from '../../services.ts';
import { checkGeneratedMedia } from './check-generated-media.ts';
import { endAfterStop } from './end-after-stop.ts';
import { generationKinds } from './generation-kinds.ts';
import type { GeneratedMedia, GenerationRequest } from './generation-request.ts';
import { checkGenerationRequest } from './generation-request.ts';
import { failedIn, stoppedError, timedOutError } from './http/error-marks.ts';
import type { GenerationTarget } from './routes/generation-target.ts';

const graceMs = 2 * secondMs;

/** One attempt on one model, bounded in time. Paid use is checked now and again before each request that can cost. */
export async function generateWithModel(
  services: Services,
  { kind, account: { id }, model, adapter }: GenerationTarget,
  given: GenerationRequest,
  {
    signal,
    timeoutMs = generationKinds[kind].limitMs,
    fetch = modelFetch(services.outside),
  }: { signal?: AbortSignal; timeoutMs?: number; fetch?: ModelFetch } = {},
): Promise<GeneratedMedia> {
  const { accounts, settings, clock } = services;
  const { what } = generationKinds[kind];
  const request = checkGenerationRequest(kind, given);
  if (signal?.aborted) throw stoppedError();
  const account = accounts.get(id);
  if (!account) throw new OstrelError('unavailable', 'The generation account is no longer available.');
  const beforeDispatch = () =>
    assertPaidUseAllowed(settings, accounts.get(id), what.toLowerCase(), {
      now: clock.now(),
      model,
      details: { fallback: true },
    });
  beforeDispatch();

  const watchdog = new AbortController();
  const timer = unrefTimers.set(() => watchdog.abort(timedOutError(what, timeoutMs, 'sent')), timeoutMs + graceMs);
  const attempt = AbortSignal.any(signal ? [signal, watchdog.signal] : [watchdog.signal]);
  const call = { fetch, clock, signal: attempt, deadlineMs: clock.now() + timeoutMs, beforeDispatch };
  try {
    const making = adapter.generate(kind, request, { account, model, apiKey: () => accounts.apiKey(id) }, call);
    return checkGeneratedMedia(
      kind,
      await endAfterStop(raceAbort(watchdog.signal, making), signal, graceMs, () => stoppedError('sent')),
    );
  } catch (error) {
    services.catalog.hearRefusal(account, model, error);
    throw error instanceof OstrelError ? error : failedIn('sent', `${what} failed.`);
  } finally {
    unrefTimers.clear(timer);
  }
}

/** In US dollars, rounded up to cents. Nothing for an account that is not billed per use. */
export function estimateCharge(
  { kind, paid, adapter, model }: GenerationTarget,
  request: GenerationRequest,
): number | undefined {
  if (!paid) return undefined;
  const usd =
    adapter.estimateUsd(kind, request, model) ??
    generationKinds[kind].defaultUsd * (kind === 'video' ? (request.durationS ?? 10) : 1);
  return Math.max(0.01, Math.ceil(usd * 100 - 1e-9) / 100);
}
