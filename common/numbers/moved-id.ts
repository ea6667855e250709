import { formatStamp, parseStamp } from '../stamps.ts';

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
