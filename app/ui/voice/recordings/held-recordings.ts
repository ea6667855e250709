import { KeptTake } from '../../data/storage/take-store.ts';
import { unsentRecordings } from '../voice-state.ts';

/** The ways to discard what widgets hold, by their draft keys. */
const discards = new Map<string, Set<() => unknown>>();

/** Tells the window of a recording that is being made, or is made and not sent, until the returned call. */
export function holdRecording(draftKey: string, discard: () => unknown): () => void {
  const held = discards.get(draftKey) ?? new Set();
  discards.set(draftKey, held.add(discard));
  tell();
  return () => {
    held.delete(discard);
    if (held.size === 0 && discards.get(draftKey) === held) discards.delete(draftKey);
    tell();
  };
}

/** Also what an earlier visit has left. */
export async function discardRecordings(draftKey: string): Promise<void> {
  await Promise.all([...(discards.get(draftKey) ?? [])].map((discard) => discard()));
  await (await KeptTake.find(draftKey))?.drop();
}

function tell(): void {
  unsentRecordings.value = new Set(discards.keys());
}
