import { storeLoaded } from '../data/load/store-state.ts';
import { kvEntries } from '../foundation/storage/idb-kv.ts';

/** What an earlier visit has recorded or attached, and the runtime does not have yet, goes back to where it was. */
export function takeUpLeft(): void {
  const stop = storeLoaded.subscribe((loaded) => {
    if (!loaded) return;
    queueMicrotask(() => stop());
    takeUp('dictation', async () => (await import('../voice/dictation/left-takes.ts')).restoreSpeech());
    takeUp('upload:', async () => (await import('../conversation/chat-view/composer/left-uploads.ts')).takeUpUploads());
  });
}

function takeUp(prefix: string, restore: () => Promise<unknown>): void {
  void kvEntries(prefix)
    .then((left) => left.length > 0 && restore())
    .catch(() => {});
}
