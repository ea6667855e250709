import type { PlayedPc } from './played-pc.test-support.ts';

export interface Agreement {
  areAlike: boolean;
  fault?: string;
  differences: string[];
}

/** Whether all PCs hold the same records. */
export function checkAgreement(pcs: readonly PlayedPc[]): Agreement {
  const all = pcs.map(stateOf);
  const keys = [...new Set(all.flatMap((state) => [...state.keys()]))];
  const differing = keys.filter((key) => new Set(all.map((state) => state.get(key))).size > 1);
  const [first] = differing;
  if (first === undefined) return { areAlike: true, differences: [] };
  const differences = differing.slice(0, 3).flatMap((name) => {
    const [kind = '', key = ''] = name.split(/\/(.*)/s);
    return pcs.map(
      (pc, at) => `  ${name} on ${pc.name}: ${all[at]?.get(name)} ${JSON.stringify(pc.records.units.get(kind, key))}`,
    );
  });
  const isMissing = all.some((state) => !state.has(first));
  return {
    areAlike: false,
    fault: `no agreement: ${first.split('/')[0]} ${isMissing ? 'missing on some' : 'differ'}`,
    differences,
  };
}

function stateOf({ records }: PlayedPc): Map<string, string> {
  const state = new Map<string, string>();
  for (const kind of records.kinds) {
    if (kind.isOutside) continue;
    for (const key of kind.keys()) {
      const read = kind.read(key);
      if (read) state.set(`${kind.name}/${key}`, JSON.stringify(kind.compared?.(read) ?? read));
    }
  }
  return state;
}
