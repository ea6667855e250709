import { storeLoaded } from '../data/load/store-state.ts';
import { kvEntries } from '../foundation/storage/idb-kv.ts';

/** What an earlier visit has recorded, and the runtime does not have yet, goes back to where it was said. */
export function takeUpSpeech(): void {
  const stop = storeLoaded.subscribe((loaded) => {
    if (!loaded) return;
    queueMicrotask(() => stop());
    void kvEntries('dictation').then(
      async (left) => left.length > 0 && (await import('./dictation/left-takes.ts')).restoreSpeech(),
      () => {},
    );
  });
}
