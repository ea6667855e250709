import type { JsonObject } from '../../../../common/json.ts';
import type { Services } from '../../../services.ts';
import { askForPiece, askTogether, smallFileBytes } from './ask-together.ts';
import type { Holder } from './read-pieces.ts';

const knownMs = 20;

let known: { pcs: object; ids: string[]; until: number } | undefined;

/** Many files are wanted at a time. */
function ownIds(pcs: Pick<Services['pcs'], 'own'>): string[] {
  const now = performance.now();
  if (known?.pcs !== pcs || now > known.until)
    known = { pcs, ids: pcs.own().map(({ id }) => id), until: now + knownMs };
  return known.ids;
}

/**
 * The person's other PCs that can be reached, as sources of the file that `request` names, which is no longer than `most`.
 * `first` is asked before them.
 */
export function holdersOf(
  { pcs, devices }: Pick<Services, 'pcs' | 'devices'>,
  request: JsonObject,
  { most, first }: { most: number; first?: string },
): Holder[] {
  const ask = most > smallFileBytes ? askForPiece : askTogether;
  const reachable = ownIds(pcs).filter((id) => id !== first && devices.isOnline(id));
  return [...(first ? [first] : []), ...reachable].map((id) => ({
    name: id,
    most,
    get: (offset) => ask(devices, id, { ...request, offset }),
  }));
}
