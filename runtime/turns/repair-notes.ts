import { mainThread } from '../../common/threads.ts';
import type { Services } from '../server/services.ts';

const namespace = 'repair_notes';
const maxNotes = 8;

/** What went wrong with an agent's output, kept for its next turn. Beyond the limit, the first notes stay. */
export function addRepairNotes(s: Services, agentId: string, notes: readonly string[]): void {
  if (notes.length === 0) return;
  const key = `${agentId}:${mainThread}`;
  const stored = s.kv.get(namespace, key);
  const earlier = Array.isArray(stored) && stored.every((note) => typeof note === 'string') ? stored : [];
  s.kv.set(namespace, key, [...new Set([...earlier, ...notes])].slice(0, maxNotes), s.clock.now());
}
