import type { PartNote } from '../../../common/records/split-facts.ts';
import type { KvStore } from '../../storage/kv-store.ts';

// What a part was told before its start. Each of its attempts reads it, so it stays until the part has ended.
const namespace = 'split-notes';

export function notesFor(kv: KvStore, splitId: string): PartNote[] {
  return kv.get<PartNote[]>(namespace, splitId) ?? [];
}

export function keepPartNote(kv: KvStore, splitId: string, note: PartNote): void {
  kv.set(namespace, splitId, [...notesFor(kv, splitId), note], note.at);
}

export function forgetPartNotes(kv: KvStore, splitId: string): void {
  kv.delete(namespace, splitId);
}
