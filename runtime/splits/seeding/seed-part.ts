import type { Services } from '../../services.ts';
import type { SeedRequest, SplitSeed } from '../split-seed.ts';

export async function seedPart(_services: Services, _request: SeedRequest): Promise<SplitSeed> {
  return { how: 'fresh' };
}
