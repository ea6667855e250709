import { useEffect } from 'preact/hooks';
import { SignalMap } from '../../../../data/signal-map.ts';
import type { KeptTake } from '../../../../data/storage/take-store.ts';
import { unstoredTakes } from '../../../../data/storage/unstored-takes.ts';
import { kvEntries } from '../../../../foundation/storage/idb-kv.ts';
import { composerBusy, composerKey } from '../../../../voice/voice-state.ts';

export interface RecordRequest {
  kind: 'audio' | 'video';
  /** Recorded by another app. */
  file?: File;
  /** Recorded here earlier, and neither attached nor discarded. */
  kept?: KeptTake;
  at: number;
}

/** The chats whose composer shows its recording bar. */
export const recordRequests = new SignalMap<RecordRequest>();

export function openRecordBar(chatId: string, request: Omit<RecordRequest, 'at'>): void {
  recordRequests.set(chatId, { ...request, at: Date.now() });
}

/** Brings back what was recorded for a chat and is still to be attached, also when attaching it has just failed. */
export function useUnsentRecording(chatId: string): void {
  const isBusy = composerBusy(chatId);
  useEffect(() => {
    let isShown = true;
    const isFree = () => isShown && !recordRequests.peek(chatId);
    if (!isBusy) void reopenBar(chatId, isFree).catch(() => {});
    return () => void (isShown = false);
  }, [chatId, isBusy]);
}

async function reopenBar(chatId: string, isFree: () => boolean): Promise<void> {
  const draftKey = composerKey(chatId);
  const stored = await kvEntries(`take:${draftKey}:`).catch(() => []);
  if (stored.length + unstoredTakes.size === 0 || !isFree()) return;
  const { KeptTake } = await import('../../../../data/storage/take-store.ts');
  const kept = await KeptTake.find(draftKey);
  if (!kept) return;
  if (isFree()) openRecordBar(chatId, { kind: kept.mime.startsWith('video/') ? 'video' : 'audio', kept });
  else await kept.leave();
}
