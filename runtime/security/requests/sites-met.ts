import type { RequestPlace } from '../../../common/records/security-request.ts';
import type { Services } from '../../services.ts';

const ns = 'security.sites';

/** Whether the person has opened the site to an agent before, if only for that time. */
export function isSiteMet({ kv }: Pick<Services, 'kv'>, place: RequestPlace | undefined): boolean {
  return place?.kind === 'site' && kv.get(ns, place.value) !== undefined;
}

export function noteSiteMet({ kv, clock }: Pick<Services, 'kv' | 'clock'>, place: RequestPlace | undefined): void {
  if (place?.kind === 'site') kv.set(ns, place.value, clock.now(), clock.now());
}
