import { storeLoaded } from '../data/load/store-state.ts';
import { kvHolds } from '../foundation/storage/idb-kv.ts';

/** What an earlier visit has recorded or attached, and the runtime does not have yet, goes back to where it was. */
export function takeUpLeft(): void {
  const stop = storeLoaded.subscribe((loaded) => {
    if (!loaded) return;
    queueMicrotask(() => stop());
    void restore().catch(() => {});
  });
}

async function restore(): Promise<void> {
  const [speech, uploads] = await kvHolds('dictation', 'upload:');
  const restored = speech && import('../voice/dictation/left-takes.ts').then((left) => left.restoreSpeech());
  const takenUp =
    uploads && import('../conversation/chat-view/composer/left-uploads.ts').then((left) => left.takeUpUploads());
  await Promise.all([restored, takenUp]);
}
