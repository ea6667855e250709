import { errorText, OstrelError } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import type { SpeakOptions } from '../speech/voice/speak-locally.ts';
import { speakLocally } from '../speech/voice/speak-locally.ts';
import { endAfterStop } from './end-after-stop.ts';
import { generateWithModel } from './generate-with-model.ts';
import type { GeneratedMedia, GenerationRequest } from './generation-request.ts';
import { checkGenerationRequest } from './generation-request.ts';
import { isFallbackError, stoppedError } from './http/error-marks.ts';
import type { GenerationRoute, GenerationRoutes } from './routes/generation-routes.ts';
import { routeLabel } from './routes/generation-routes.ts';

export interface GenerationResult extends GeneratedMedia {
  /** For a model, the catalog's id. */
  model: string;
  via: GenerationRoute['via'];
  voice?: string;
  language?: string;
  /** Why another way made it than the first choice. */
  note?: string;
}

type GenerationOptions = SpeakOptions & { agentId?: string };

/** Tries the routes in order. After a model's request that may have been billed, no other route is tried. */
export async function runGeneration(
  services: Services,
  routes: GenerationRoutes,
  request: GenerationRequest,
  options: GenerationOptions = {},
): Promise<GenerationResult> {
  const { first, fallbacks = [], wayOut } = routes;
  const { signal, onStatus } = options;
  if (!first) throw routes.error ?? new OstrelError('unavailable', 'This kind of media cannot be made here.');
  const stopped = () => (signal?.reason instanceof OstrelError ? signal.reason : stoppedError());
  const failures: unknown[] = [];
  for (const route of [first, ...fallbacks]) {
    if (signal?.aborted) throw stopped();
    if (route !== first) onStatus?.(`trying ${routeLabel(route)}`);
    try {
      const result = await endAfterStop(runRoute(services, route, request, options), signal, secondMs, stopped);
      const why = route === first ? route.via !== 'model' && routes.note : errorText(failures[0]);
      return why ? { ...result, note: `${why} Made with ${routeLabel(route)} instead.` } : result;
    } catch (error) {
      if (signal?.aborted || (route.via === 'model' && !isFallbackError(error))) throw error;
      failures.push(error);
    }
  }
  const last = failures.at(-1);
  if (!wayOut || !(last instanceof OstrelError)) throw last;
  throw new OstrelError(last.code, `${last.message} ${wayOut}`, {
    retryAfterMs: last.retryAfterMs,
    details: last.details,
  });
}

async function runRoute(
  services: Services,
  route: GenerationRoute,
  request: GenerationRequest,
  options: GenerationOptions,
): Promise<GenerationResult> {
  const { via } = route;
  if (via === 'local') return { ...(await speakLocally(services, request, options)), via };
  if (via === 'plan')
    return {
      ...(await route.login.run(services, route.account, checkGenerationRequest('image', request), options)),
      via,
    };
  const media = await generateWithModel(services, route.target, request, options);
  return {
    ...media,
    via,
    model: route.target.modelId,
    voice: media.meta?.voice ?? request.voice,
    language: request.language,
  };
}
