import type { SplitGroup } from '../../common/records/split.ts';
import type { Services } from '../services.ts';
import { pickedHome } from '../visibility/words-nearby.ts';
import { isMarked } from './group-marks.ts';

type Needs = Pick<Services, 'runs' | 'kv'>;
type Group = Pick<SplitGroup, 'id' | 'parentRunId'>;

/** The model that the person picked for the words from which the work was split: it does all the parts. */
export function pickOfGroup({ runs, kv }: Needs, { id, parentRunId }: Group): string | undefined {
  const origin = runs.get(parentRunId);
  return origin?.route?.bound === 'model' && !isMarked(kv, 'free', id) ? origin.model : undefined;
}

/** The same, if it was picked because it is at home: what its parts know and bring back is for none elsewhere. */
export function homeOfGroup(services: Needs, group: Group): string | undefined {
  return pickedHome(services.runs.get(group.parentRunId)) && pickOfGroup(services, group);
}
