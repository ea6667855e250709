import { saidReason } from '../../../common/calls/ring-reason.ts';
import type { CallRing, RingReason } from '../../../common/records/call.ts';

/** Of all who ring, the first one's before the others'. */
export function ringReasons({ alsoFor = [], ...first }: CallRing): RingReason[] {
  return [first, ...alsoFor];
}

/** What each of them says once the person is there, if it has said so before. */
export function openingsOf(ring: CallRing): (RingReason & { say: string })[] {
  return ringReasons(ring).flatMap((reason) => {
    const say = reason.say ?? saidReason(reason.why);
    return say ? { ...reason, say } : [];
  });
}
