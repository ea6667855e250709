import { OstrelError } from '../../../../common/errors.ts';
import type { ModelUse } from '../../../../common/models/model-uses.ts';
import { effectiveRouting } from '../../../../common/models/routing-choice.ts';
import type { Services } from '../../../services.ts';
import type { GenerationKind } from '../generation-kinds.ts';
import { isFallbackError } from '../http/error-marks.ts';
import type { planImage } from '../plans/plan-image.ts';
import type { GenerationTarget } from './generation-target.ts';
import { generationTarget } from './generation-target.ts';
import type { LoginPick } from './media-logins.ts';
import { loginPicks, mediaLogins } from './media-logins.ts';

/** One way to make a kind of media. */
export type GenerationRoute =
  { via: 'model'; target: GenerationTarget } | ({ via: 'plan' } & LoginPick<typeof planImage>) | { via: 'local' };

export interface GenerationRoutes {
  first?: GenerationRoute;
  fallbacks?: GenerationRoute[];
  /** Why no model leads. */
  note?: string;
  /** Added to a failure. */
  wayOut?: string;
  /** Why there is no route. */
  error?: OstrelError;
}

const noSpeech =
  'Speech generation is not set up: the local voice cannot run on this PC; add a Gemini API key or an ElevenLabs key (Settings › Models).';

/**
 * The ways to make a kind on this PC, in the order in which they are tried. `atHome`: of models elsewhere only the one that the
 * person chose.
 */
export function generationRoutes(
  services: Services,
  kind: GenerationKind,
  key: ModelUse = kind,
  atHome = false,
): GenerationRoutes {
  const { routes, named } = routesWithoutModel(services, kind, key);
  // Who picked the local voice wants the text to stay on this PC, also where that voice cannot run.
  if (named) return routes.length > 0 ? inOrder(routes) : { error: new OstrelError('unavailable', noSpeech) };

  const found = generationTarget(services, kind, key, atHome);
  const { target } = found;
  if (target) {
    // A key that was never picked is not billed while a plan that is paid for can do the job.
    if (kind !== 'image' || !target.paid || target.chosen || routes.length === 0)
      return inOrder([{ via: 'model', target }, ...routes]);
    return {
      ...inOrder(routes),
      wayOut: `To use your key instead, choose ${target.model} for Images in Settings › Models.`,
    };
  }
  const { error, off, notSetUp } = found;
  if (!off && routes.length > 0) return { ...inOrder(routes), ...(isFallbackError(error) && { note: error.message }) };
  return { error: kind === 'speech' && notSetUp ? new OstrelError('unavailable', noSpeech) : error };
}

export function routeLabel(route: GenerationRoute): string {
  if (route.via === 'model') return route.target.modelId;
  return route.via === 'plan' ? route.login.source : 'the local voice';
}

/** `named`: the person picked one of them, and so no model. */
function routesWithoutModel(
  services: Services,
  kind: GenerationKind,
  key: ModelUse,
): { routes: GenerationRoute[]; named: boolean } {
  if (kind === 'speech') {
    const named = effectiveRouting(services.settings.get().routing, key) === 'local';
    return { routes: services.localSpeech.runsHere() ? [{ via: 'local' }] : [], named };
  }
  const { picks, named } = loginPicks(services, kind === 'image' ? mediaLogins.image : [], key);
  return { routes: picks.map((pick) => ({ via: 'plan', ...pick })), named };
}

function inOrder([first, ...fallbacks]: GenerationRoute[]): GenerationRoutes {
  return { first, ...(fallbacks.length > 0 && { fallbacks }) };
}
