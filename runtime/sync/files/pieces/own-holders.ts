import type { JsonObject } from '../../../../common/json.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import type { Services } from '../../../services.ts';
import type { Holder } from './read-pieces.ts';

const pieceMs = minuteMs;

/** The person's other PCs that can be reached, as sources of the file that `request` names. `first` is asked before them. */
export function holdersOf(
  { pcs, devices }: Pick<Services, 'pcs' | 'devices'>,
  request: JsonObject,
  first?: string,
): Holder[] {
  const reachable = pcs
    .own()
    .map(({ id }) => id)
    .filter((id) => id !== first && devices.isOnline(id));
  return [...(first ? [first] : []), ...reachable].map((id) => ({
    name: id,
    get: (offset) => devices.call(id, 'sync.file', { ...request, offset }, { timeoutMs: pieceMs }),
  }));
}
