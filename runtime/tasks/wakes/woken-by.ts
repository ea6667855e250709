import { humanId } from '../../../common/ids.ts';
import type { WokenBy } from './wake.ts';

/** Each once with their newest line, and once more when something else of theirs woke the agent too. */
export function joinedWokenBy(first: WokenBy[] = [], second: WokenBy[] = []): WokenBy[] | undefined {
  const joined = new Map<string, WokenBy>();
  for (const one of [...first, ...second]) {
    const key = JSON.stringify([one.id, one.seq === undefined]);
    const known = joined.get(key);
    // Most lines are the owner's, who may do everything: another of these need not be written.
    const isNewer = one.id !== humanId && (known?.seq ?? 0) < (one.seq ?? 0);
    if (!known || isNewer) joined.set(key, one);
  }
  return joined.size > 0 ? [...joined.values()] : undefined;
}
