import { SignalMap } from '../../../../../data/signal-map.ts';

interface Place {
  seq: number;
  index: number;
}

/** By chat and block id: where the newest block with that id stands. */
const latestBlocks = new SignalMap<Place>();

export function noteBlock(chatId: string, blockId: string, place: Place): void {
  const known = latestBlocks.peek(`${chatId} ${blockId}`);
  if (!known || isBelow(place, known)) latestBlocks.set(`${chatId} ${blockId}`, place);
}

/** Read in a view, it follows the newer blocks. */
export function isSuperseded(chatId: string, blockId: string, place: Place): boolean {
  const latest = latestBlocks.get(`${chatId} ${blockId}`);
  return latest !== undefined && isBelow(latest, place);
}

function isBelow(one: Place, other: Place): boolean {
  return (one.seq - other.seq || one.index - other.index) > 0;
}
