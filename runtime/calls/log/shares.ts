import type { OpenCall } from './open-calls.ts';

export interface ShownOnDevice {
  device: string;
  name: string;
  shows: 'screen' | 'camera';
}

/** What devices show in a call, the holder's first. Of several with one name, the later ones are numbered. */
export function sharesOf({ legs, holder }: OpenCall): ShownOnDevice[] {
  const inOrder = [...legs.values()].sort((a, b) => Number(b.seat.key === holder) - Number(a.seat.key === holder));
  const counts = new Map<string, number>();
  return inOrder.flatMap(({ seat: { key, name }, shows }) => {
    if (!shows) return [];
    const count = (counts.get(name) ?? 0) + 1;
    counts.set(name, count);
    return { device: key, name: count > 1 ? `${name} (${count})` : name, shows };
  });
}
