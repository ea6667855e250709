import { compareVersions } from '../../common/compare-versions.ts';
import { tickedSince } from '../../common/devices/crossings.ts';
import type { Device } from '../../common/records/device.ts';

/**
 * What PCs tell each other and older ones lose or misread, with the first version that knows it. Never this version by
 * itself: the next one would take it for news to all PCs that are not updated yet. An older app changes the rest of a record and
 * leaves what it does not know: so a field that a change elsewhere is to clear has to say itself when it no longer holds.
 */
const knownSince = {
  /** Every agent is at home on all PCs of its person. */
  homesFollow: '0.3.40',
  /** What an agent has asked and was told goes along with it. */
  luggage: '0.3.45',
  /** What was stopped in either version of a call stays so in both. */
  joinedStops: '0.3.47',
  /** A stop that comes late says which lines it was for. */
  lateStops: '0.3.48',
  /** What an agent has seen to of what was asked for in calls. */
  callOrders: '0.3.48',
  /** Of a member's calendar, the company reads nothing but what is the company's. */
  ownTime: '0.3.49',
  /** A PC tells another that it was removed once both have proved who they are. */
  provenRemovals: '0.3.52',
  /** Two colleagues call each other, and hear each other through the company's PC. */
  colleagueCalls: '0.3.54',
  /** A colleague's PC gets the sign-ins of plans only where somebody ticked that. */
  tickedPlans: tickedSince,
  /** A tick or a line for a to-do that has waited for a link says what its author saw, and when. */
  waitedPresses: '0.3.57',
} as const;

export type Knowledge = keyof typeof knownSince;

/** A PC that has yet to tell its version is taken for a new one. */
export function knows(device: Pick<Device, 'caps'> | undefined, what: Knowledge): boolean {
  return !(compareVersions(device?.caps.version ?? '', knownSince[what]) < 0);
}
