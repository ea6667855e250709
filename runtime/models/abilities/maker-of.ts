import { loginMediaLabel } from '../../../common/models/login-media-options.ts';
import { effectiveRouting } from '../../../common/models/routing-choice.ts';
import { cleanName } from '../../../common/text/clean-name.ts';
import type { GenerationKind } from '../../media/making/generation-kinds.ts';
import { generationRoutes } from '../../media/making/routes/generation-routes.ts';
import type { Services } from '../../services.ts';
import { localVoiceOffer } from '../uses/local-speech-offers.ts';
import type { Maker } from './ability-facts.ts';

/** How a kind of media is made right now. */
export function makerOf(services: Services, kind: GenerationKind): Maker | undefined {
  if (effectiveRouting(services.settings.get().routing, kind) === 'off') return 'off';
  const { first } = generationRoutes(services, kind);
  if (!first) return undefined;
  if (first.via === 'plan') return { source: loginMediaLabel(first.login) };
  if (first.via === 'model') {
    const { modelId, account } = first.target;
    return { source: `${services.catalog.get(modelId)?.name ?? modelId} · ${cleanName(account.label, account.email)}` };
  }
  const voice = localVoiceOffer(services);
  const offer = voice && { id: voice.id, label: voice.label, sizeMb: voice.downloadMb };
  return { localVoice: voice?.installed ? { downloaded: true } : { downloaded: false, offer } };
}
