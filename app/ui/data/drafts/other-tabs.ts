// The tabs of one browser tell each other of their saves, so that none offers again what another has sent.

import { ownsStorage } from '../../foundation/storage/storage-owner.ts';
import { type DraftSave, draftOutbox } from './draft-outbox.ts';

type SaveName = Pick<DraftSave, 'conversationId' | 'at'>;

interface Listener {
  saved(save: DraftSave, textBefore: unknown): unknown;
  /** The runtime has answered the save. */
  settled(save: SaveName): unknown;
  /** A tab is closing, and may not live to hear the answers to its last saves. */
  left(): unknown;
}

let channel: BroadcastChannel | undefined;

export function hearOtherTabs(listener: Listener): void {
  channel = new BroadcastChannel('ot.drafts');
  channel.onmessage = ({ data: { save, textBefore, settled, left } }) => {
    if (!ownsStorage()) return;
    if (draftOutbox.kind.valid(save)) listener.saved(save, textBefore);
    else if (settled) listener.settled(settled);
    else if (left) listener.left();
  };
}

export function tellOtherTabs(
  news: { save: DraftSave; textBefore: string | undefined } | { settled: SaveName } | { left: true },
): void {
  if (ownsStorage()) channel?.postMessage(news);
}
