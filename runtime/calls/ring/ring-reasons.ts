import type { CallRing, RingReason } from '../../../common/records/call.ts';

/** Of all who ring, the first one's before the others'. */
export function ringReasons({ alsoFor = [], ...first }: CallRing): RingReason[] {
  return [first, ...alsoFor];
}

/** What each of them says once the person is there. */
export function openingsOf(ring: CallRing): (RingReason & { say: string })[] {
  return ringReasons(ring).map((reason) => ({ ...reason, say: reason.say ?? reason.why }));
}
