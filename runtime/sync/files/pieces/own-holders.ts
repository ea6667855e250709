import type { JsonObject } from '../../../../common/json.ts';
import type { Services } from '../../../services.ts';
import { askForPiece, askTogether } from './ask-together.ts';
import type { Holder } from './read-pieces.ts';

/** So many come in one answer that it stays short. */
const smallBytes = 16 * 1024;

/** The person's other PCs that can be reached, as sources of the file that `request` names. `first` is asked before them. */
export function holdersOf(
  { pcs, devices }: Pick<Services, 'pcs' | 'devices'>,
  request: JsonObject,
  { first, size = Number.POSITIVE_INFINITY }: { first?: string; size?: number } = {},
): Holder[] {
  const ask = size > smallBytes ? askForPiece : askTogether;
  const reachable = pcs
    .own()
    .map(({ id }) => id)
    .filter((id) => id !== first && devices.isOnline(id));
  return [...(first ? [first] : []), ...reachable].map((id) => ({
    name: id,
    get: (offset) => ask(devices, id, { ...request, offset }),
  }));
}
