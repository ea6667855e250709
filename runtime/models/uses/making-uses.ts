import type { ModelUse } from '../../../common/models/model-uses.ts';
import type { GenerationKind } from '../../media/making/generation-kinds.ts';
import { generationKinds } from '../../media/making/generation-kinds.ts';
import type { GenerationRoutes } from '../../media/making/routes/generation-routes.ts';
import { generationRoutes } from '../../media/making/routes/generation-routes.ts';
import type { Services } from '../../services.ts';
import { localVoiceOffer } from './local-speech-offers.ts';
import type { Resolution } from './model-uses-report.ts';
import type { ChoiceFacts } from './use-choices.ts';

type MakingUse = GenerationKind | 'tts';

export function isMakingUse(use: ModelUse): use is MakingUse {
  return use === 'tts' || use in generationKinds;
}

/** What a use that makes media comes down to. */
export function resolveMaking(services: Services, use: MakingUse, stored: string, facts: ChoiceFacts): Resolution {
  const kind = use === 'tts' ? 'speech' : use;
  const thisPc = kind === 'speech' ? facts.speaksLocally : undefined;
  return { ...firstWay(services, generationRoutes(services, kind, use), stored), thisPc };
}

function firstWay(services: Services, { first, note }: GenerationRoutes, stored: string): Resolution {
  const goneIf = (isGone: unknown) => (isGone && stored !== 'auto' ? stored : undefined);
  if (!first) return stored === 'off' ? { kind: 'off' } : { kind: 'none', gone: goneIf(stored !== 'local') };
  if (first.via === 'model') {
    const { account, model, modelId } = first.target;
    const gone = goneIf(![modelId, model, `${account.provider}:${model}`].includes(stored));
    return { kind: 'model', accountId: account.id, modelId, name: services.catalog.get(modelId)?.name ?? model, gone };
  }
  const gone = goneIf(note);
  if (first.via === 'plan')
    return { kind: 'plan', accountId: first.account.id, modelId: first.login.value, name: first.login.label, gone };
  const voice = localVoiceOffer(services);
  return { kind: 'this-pc', modelId: voice?.id, name: voice?.label, gone };
}
