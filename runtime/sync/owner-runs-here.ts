import { refuseNotBuilt } from '../not-built.ts';
import type { Services } from '../services.ts';

/** Whether the schedules of an agent, or the person's, fire on this PC rather than on a linked one. */
export function ownerRunsHere(_services: Services, _ownerId: string): boolean {
  return refuseNotBuilt('ownerRunsHere');
}
