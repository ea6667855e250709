import type { Origin } from '../../common/origin.ts';
import type { SplitGroup } from '../../common/records/split.ts';
import type { Services } from '../services.ts';
import { withMailProvenance } from '../tasks/wakes/wake-origin.ts';

/** With the mail that the work may touch: a group's record has no place for it, the run of the turn that split has. */
export function fullOrigin({ runs }: Services, { parentRunId, origin }: SplitGroup): Origin | undefined {
  return runs.get(parentRunId)?.origin ?? withMailProvenance(origin);
}
