import { newId } from '../../../common/ids.ts';
import { mailOriginKey } from '../../../common/origin.ts';
import { colleaguesIn } from '../../visibility/whose-words.ts';
import type { Wake, WakeRequest } from './wake.ts';

const fnvOffsetBasis = 0xcbf29ce484222325n;
const fnvPrime = 0x100000001b3n;

/** Begins the id of a wake that is known by its key. */
export const wakeKeyPrefix = 'wk_c';
const hashLength = 13;

/** FNV-1a over whole UTF-16 units, as 13 digits of base 36. */
export function fnv64Base36(text: string): string {
  let hash = fnvOffsetBasis;
  for (let index = 0; index < text.length; index++) {
    hash = BigInt.asUintN(64, (hash ^ BigInt(text.charCodeAt(index))) * fnvPrime);
  }
  return hash.toString(36).padStart(hashLength, '0');
}

export function wakeKeyId(agentId: string, key: string): string {
  return `${wakeKeyPrefix}${fnv64Base36(`${agentId}\0${key}`)}`;
}

/** The id under which a request waits. Wakes from different mail never share one, nor do those for different people. */
export function requestId(request: WakeRequest): string {
  const id = wakeKeyId(request.agentId, wakeKeyOf(request));
  return apartKey(request) ? withApartSuffix(id, request) : id;
}

/** What two wakes with one key must have in common to become one. */
export function apartKey({ origin, wokenBy }: Pick<WakeRequest, 'origin' | 'wokenBy'>): string {
  const people = colleaguesIn(wokenBy);
  return [mailOriginKey(origin), ...(people.length > 0 ? [`for ${people.join(' ')}`] : [])].filter(Boolean).join('\n');
}

/** The id of the same wake, now that its agent or what its key names has another id. */
export function movedWakeId(id: string, agentId: string, key: string): string {
  return wakeKeyId(agentId, key) + id.slice(wakeKeyPrefix.length + hashLength);
}

export function withApartSuffix(id: string, wake: Pick<WakeRequest, 'origin' | 'wokenBy'>): string {
  return `${id}_${fnv64Base36(apartKey(wake))}`;
}

/** A claim frees the waiting id, so that a wake arriving during the turn gets a row of its own. */
export function claimId(id: string, now: number): string {
  return `${id}.${newId('wk', now).slice('wk_'.length)}`;
}

/** The id the wake waited under, when that can be told. */
export function baseId({ id, claimedAt }: Wake): string | undefined {
  if (claimedAt === undefined) return id;
  const dot = id.indexOf('.');
  return dot > 0 ? id.slice(0, dot) : undefined;
}

export function wakeKeyOf({ coalesceKey, reason, conversationId, taskId, origin }: WakeRequest): string {
  if (coalesceKey !== undefined) return coalesceKey;
  const suffix = !conversationId && !taskId && origin ? `:${origin.source}` : '';
  return `${reason}:${conversationId ?? ''}:${taskId ?? ''}${suffix}`;
}
