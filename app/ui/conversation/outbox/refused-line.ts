import { toastError } from '../../controls/notices/toasts.ts';
import { isStored } from '../../data/files/held-recording.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith } from '../../foundation/link/rpc-error.ts';
import { strand } from '../../foundation/storage/stranded.ts';
import type { OutboxEntry } from './outbox-entry.ts';

/** What the runtime does not take goes back to the person. */
export async function giveBack(entry: OutboxEntry, error: unknown, intoComposer: (entry: OutboxEntry) => void) {
  const isChatGone = await isGone(entry.conversationId);
  const files = entry.attachments.filter(isStored);
  if (isChatGone) strand({ ...entry, attachments: files });
  else intoComposer(entry);
  if (files.length < entry.attachments.length)
    void import('../../voice/takes/line-recordings.ts').then((lines) => lines.takeRecordingsBack(entry, isChatGone));
  toastError(error, 'Message not sent');
}

/** Nobody would see a draft in a chat that was deleted, or that the person was taken out of. */
function isGone(id: string): Promise<boolean> {
  return rpc.call('chats.get', { id }).then(
    () => false,
    (error) => failedWith(error, 'not_found', 'forbidden'),
  );
}
