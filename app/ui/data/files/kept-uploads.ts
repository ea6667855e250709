// A file on its way into a chat's draft also lies in the browser's storage: a phone ends the pages that it doesn't show,
// and what was typed beside the photo would go out without it.

import { newId } from '../../../../common/ids.ts';
import { asObject, asText } from '../../../../common/json.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { holdLock } from '../../foundation/storage/hold-lock.ts';
import { idbKv, kvEntries } from '../../foundation/storage/idb-kv.ts';

const prefix = 'upload:';
const maxKeptBytes = 100 * mebibyte;
/** A page that is being reloaded lets go of its locks within that time. */
const longestWaitMs = 500;

/** Without locks, as on plain http, this page must still know its own. */
const ownKeys = new Set<string>();

/** Gives what removes it again. */
export async function keepUpload(conversationId: string, file: File): Promise<() => Promise<void>> {
  const key = prefix + newId('up');
  if (!idbKv || file.size > maxKeptBytes) return async () => {};
  ownKeys.add(key);
  const letGo = await holdLock(key);
  // A full disk keeps no file, and fails no upload.
  await idbKv.set(key, { conversationId, file }).catch(() => {});
  return async () => {
    await idbKv?.remove(key).catch(() => {});
    letGo?.();
  };
}

/** Hands over what earlier pages have left behind, and forgets it. */
export async function takeLeftUploads(take: (conversationId: string, file: File) => void): Promise<void> {
  for (const [key, left] of await kvEntries(prefix).catch(() => [])) {
    if (ownKeys.has(key)) continue;
    const letGo = await holdLock(key, AbortSignal.timeout(longestWaitMs));
    if (!letGo) continue;
    const { conversationId, file } = asObject(left);
    if (file instanceof File) take(asText(conversationId), file);
    await idbKv?.remove(key).catch(() => {});
    letGo();
  }
}
