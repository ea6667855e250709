import { formatStamp, parseStamp } from '../../common/stamps.ts';

/** Old number → new number; only what changes. */
export type NumberMap = Map<number, number>;

export interface NumberMaps {
  users: NumberMap;
  devices: NumberMap;
}

export function mapped(map: NumberMap, n: number): number {
  return map.get(n) ?? n;
}

/** The id under the new numbers; one that is no stamp stays. */
export function movedId(id: string, { users, devices }: NumberMaps): string {
  const stamp = parseStamp(id);
  if (!stamp) return id;
  return formatStamp({ ...stamp, user: mapped(users, stamp.user), device: mapped(devices, stamp.device) });
}

/** The moves that touch ids: phones and browsers make no stamps. */
export function pcMoves(moves: NumberMap, devices: { n: number; kind: string }[]): NumberMap {
  return new Map([...moves].filter(([n]) => devices.some((device) => device.n === n && device.kind === 'pc')));
}

/** The changes that `numberOf` makes to a list. */
export function movesOf<Entry extends { n: number }>(list: Entry[], numberOf: (entry: Entry) => number): NumberMap {
  return new Map(list.map((entry) => [entry.n, numberOf(entry)] as const).filter(([from, to]) => from !== to));
}
