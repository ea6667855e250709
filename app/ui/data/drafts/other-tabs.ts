// The tabs of one browser tell each other of their saves, so that none offers again what another has sent.

import { ownsStorage } from '../../foundation/storage/storage-owner.ts';
import { type DraftSave, draftOutbox } from './draft-outbox.ts';

let channel: BroadcastChannel | undefined;

export function hearOtherTabs(listener: (save: DraftSave, textBefore: unknown) => unknown): void {
  channel = new BroadcastChannel('ot.drafts');
  channel.onmessage = ({ data: { save, textBefore } }) => {
    if (ownsStorage() && draftOutbox.kind.valid(save)) listener(save, textBefore);
  };
}

export function tellOtherTabs(save: DraftSave, textBefore: string | undefined): void {
  if (ownsStorage()) channel?.postMessage({ save, textBefore });
}
