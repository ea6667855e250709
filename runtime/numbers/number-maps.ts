import type { NumberMap } from '../../common/numbers/moved-id.ts';

/** The moves that touch ids: phones and browsers make no stamps. */
export function pcMoves(moves: NumberMap, devices: { n: number; kind: string }[]): NumberMap {
  return new Map([...moves].filter(([n]) => devices.some((device) => device.n === n && device.kind === 'pc')));
}

/** The changes that `numberOf` makes to a list. */
export function movesOf<Entry extends { n: number }>(list: Entry[], numberOf: (entry: Entry) => number): NumberMap {
  return new Map(list.map((entry) => [entry.n, numberOf(entry)] as const).filter(([from, to]) => from !== to));
}
