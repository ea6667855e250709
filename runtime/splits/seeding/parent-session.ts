import type { LiveActivity } from '../../../common/records/activity.ts';
import type { Run } from '../../../common/records/run.ts';
import type { ParentSession, SplitGroup } from '../../../common/records/split.ts';
import type { Services } from '../../services.ts';

/** The origin's engine session at the start of its group. `live`: the origin's turn, while it still runs. */
export function parentSessionAt(
  _services: Services,
  _group: SplitGroup,
  _origin: Run | undefined,
  _live: LiveActivity | undefined,
): ParentSession | undefined {
  return undefined;
}
