import { OstrelError } from '../../../common/errors.ts';
import { assertPaidUseAllowed } from '../../../common/models/accounts/paid-use.ts';
import { raceAbort } from '../../../common/race-abort.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { hasMark } from '../../../machine/files/byte-marks.ts';
import { modelFetch } from '../../net/outgoing/model-fetch.ts';
import type { ModelFetch } from '../../net/outgoing/stream-fetch.ts';
import type { Services } from '../../services.ts';
import { endAfterStop } from './end-after-stop.ts';
import { type GenerationKind, generationKinds } from './generation-kinds.ts';
import { checkGenerationRequest, type GeneratedMedia, type GenerationRequest } from './generation-request.ts';
import { failedIn, stoppedError, timedOutError } from './http/error-marks.ts';
import { mediaMaxBytes, sniffAudio, sniffImage } from './http/sniff-answer.ts';
import { typeForKind } from './media-types.ts';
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
    const making = adapter.generate(kind, request, { account, model, apiKey: () => accounts.apiKey(account) }, call);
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

/** Gives the media with the type that its bytes bear out. */
function checkGeneratedMedia(kind: GenerationKind, media: GeneratedMedia): GeneratedMedia {
  const { bytes } = media;
  const returned = (words: string) => failedIn('answered', `${generationKinds[kind].what} returned ${words}.`);
  if (bytes.length === 0) throw returned('nothing');
  if (bytes.length > mediaMaxBytes[kind]) throw returned(`more than ${Math.round(mediaMaxBytes[kind] / mebibyte)} MB`);
  if (kind === 'image') {
    const mime = sniffImage(bytes);
    if (!mime) throw returned('data that is not a PNG, JPEG or WebP image');
    return { ...media, mime };
  }
  const [family, wanted] = kind === 'video' ? ['video/', 'a video'] : ['audio/', 'audio'];
  if (hasMark(bytes, '{') || hasMark(bytes, '<')) throw returned(`text instead of ${wanted}`);
  const isDeclared = media.mime && media.mime !== 'application/octet-stream';
  const mime = typeForKind(isDeclared ? media.mime : (sniffAudio(bytes) ?? ''), kind);
  if (!mime.startsWith(family)) throw returned(`${firstChars(mime, 100) || 'an unknown format'} instead of ${wanted}`);
  return { ...media, mime };
}
