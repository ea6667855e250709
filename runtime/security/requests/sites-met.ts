import type { RequestPlace } from '../../../common/records/security-request.ts';
import { withWebScheme } from '../../../common/web-address.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import type { Services } from '../../services.ts';
import type { Crowd } from '../lasting-grants/grant-kinds.ts';

const ns = 'security.sites';
const addresses = 'security.addresses';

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

/** Whether the person has let this agent open that very address before: it tells nobody anything new. */
export function isAddressMet({ kv }: Pick<Services, 'kv'>, address: URL, agentId: string): boolean {
  return kv.has(addresses, keyOfAddress(address, agentId));
}

export function noteAddressMet({ kv, clock }: Pick<Services, 'kv' | 'clock'>, address = '', agentId: string): void {
  const url = tryParseUrl(withWebScheme(address.split(' ')[0] ?? ''));
  if (url) kv.set(addresses, keyOfAddress(url, agentId), true, clock.now());
}

/** Nobody can read the address from it. */
function keyOfAddress({ href }: URL, agentId: string): string {
  return `${agentId} ${sha256Hex(href)}`;
}

function keyOf({ value }: RequestPlace, { agentId, people }: Crowd): string {
  return JSON.stringify([value, agentId, ...[...people].sort()]);
}
