// The recordings whose words somebody still waits for, so that the next visit offers them again.

import { asObject, asText } from '../../../../common/json.ts';
import type { Attachment } from '../../../../common/records/message.ts';
import { idbKv, kvEntries } from '../../foundation/storage/idb-kv.ts';

interface FailedTake {
  attachment: Attachment;
  /** The draft that its words are for. */
  key?: string;
  reason: string;
}

const prefix = 'dictation-failed:';

export async function keepFailedTake(take: FailedTake): Promise<void> {
  await idbKv?.set(prefix + take.attachment.fileId, take).catch(() => {});
}

export async function dropFailedTake({ fileId }: Attachment): Promise<void> {
  await idbKv?.remove(prefix + fileId).catch(() => {});
}

export async function failedTakes(): Promise<FailedTake[]> {
  const entries = await kvEntries(prefix).catch(() => []);
  return entries.map(([, take]) => take).filter(isFailedTake);
}

function isFailedTake(value: unknown): value is FailedTake {
  return asText(asObject(asObject(value).attachment).fileId) !== '';
}
