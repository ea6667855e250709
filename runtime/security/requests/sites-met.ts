import type { RequestPlace } from '../../../common/records/security-request.ts';
import type { Services } from '../../services.ts';
import type { Crowd } from '../lasting-grants/grant-kinds.ts';

const ns = 'security.sites';

/** Whether the person has opened the site to this agent before, for the same people, if only for that time. */
export function isSiteMet({ kv }: Pick<Services, 'kv'>, place: RequestPlace | undefined, crowd: Crowd): boolean {
  return place?.kind === 'site' && kv.get(ns, keyOf(place, crowd)) !== undefined;
}

export function noteSiteMet(
  { kv, clock }: Pick<Services, 'kv' | 'clock'>,
  place: RequestPlace | undefined,
  crowd: Crowd,
): void {
  if (place?.kind === 'site') kv.set(ns, keyOf(place, crowd), clock.now(), clock.now());
}

function keyOf({ value }: RequestPlace, { agentId, people }: Crowd): string {
  return JSON.stringify([value, agentId, ...[...people].sort()]);
}
