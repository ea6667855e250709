import { join } from 'node:path';
import type { Person } from '../../../../common/records/person.ts';
import { type ChunkReceipt, type UploadChunk, uploadStagingAt } from '../../../devices/upload-staging.ts';
import { safeFileName } from '../../../media/safe-file-name.ts';
import type { Services } from '../../../server/services.ts';
import { recordPersonUpload } from '../../../sync/visibility/person-uploads.ts';
import { personChatView } from '../../callers/chat-caller.ts';

interface PersonChunk extends Omit<UploadChunk, 'mime' | 'owner'> {
  /** Empty when the upload is for no chat. */
  conversationId: string;
}

/** A colleague's chunk of `files.uploadChunk`. The finished file is recorded as theirs, which lets them attach it. */
export async function personUpload(
  s: Services,
  person: Person,
  deviceId: string,
  { conversationId, ...chunk }: PersonChunk,
): Promise<ChunkReceipt> {
  if (conversationId) personChatView(s, person).reads(conversationId);
  const name = safeFileName(chunk.name);
  const staging = uploadStagingAt(s, join(s.paths.temp, 'people'));
  const receipt = await staging.chunk({ ...chunk, name, owner: `person:${person.id}:${deviceId}` });
  if (!receipt.file) return receipt;

  const file = { ...receipt.file, name, createdAt: s.clock.now() };
  recordPersonUpload(s.db, person.id, conversationId, file);
  return { ...receipt, file };
}
