import type { Services } from '../../services.ts';

/** For `kv`: what was begun since a backup that was put back, and colleagues have, while another PC was to bring it back. */
export const awaitedPlace = ['sync', 'awaited-records'] as const;

export interface Awaited {
  /** The company's other PCs that have yet to send all they have. */
  pcs: string[];
  records: { kind: string; key: string; at: number }[];
}

/** That PC has sent all it had. What none of them has, as they were put back too, is gone on colleagues' PCs as well. */
export function endWhatNobodyHas(
  { db, kv, clock, numbers, sync: { records } }: Pick<Services, 'db' | 'kv' | 'clock' | 'numbers' | 'sync'>,
  heard: string,
): void {
  const awaited = kv.get<Awaited>(...awaitedPlace);
  if (!awaited) return;
  const isThere = (id: string) => numbers.devices().some(({ ref }) => ref === id);
  const pcs = awaited.pcs.filter((id) => id !== heard && isThere(id));
  db.tx(() => {
    if (pcs.length > 0) {
      kv.set(...awaitedPlace, { ...awaited, pcs } satisfies Awaited, clock.now());
      return;
    }
    for (const { kind, key, at } of awaited.records)
      if (!records.units.get(kind, key))
        records.stamp({ kind, key, at: Math.max(clock.now(), at + 1), gone: true, h: '' });
    kv.delete(...awaitedPlace);
  });
}
