import { engineKindOf } from '../../../common/models/providers.ts';
import type { Engine, EngineId } from '../../engines/contract/engine.ts';
import type { Services } from '../../services.ts';

/** In the demo the scripted engine answers for every custom server. */
export function engineIdOf({ engines }: Pick<Services, 'engines'>, provider: string): EngineId | undefined {
  return provider === 'compatible' && engines.has('fake') ? 'fake' : engineKindOf(provider);
}

/** Nothing for a provider that runs no turns. */
export function engineOf(services: Pick<Services, 'engines'>, provider: string): Engine | undefined {
  const id = engineIdOf(services, provider);
  return id && services.engines.has(id) ? services.engines.get(id) : undefined;
}
