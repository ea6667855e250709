import type { ChunkReceipt } from '../../../../common/methods/files.ts';
import type { Person } from '../../../../common/records/person.ts';
import { safeFileName } from '../../../../machine/files/safe-file-name.ts';
import type { UploadChunk } from '../../../media/store/upload-staging.ts';
import type { Services } from '../../../services.ts';
import { refuseFlood } from '../../../visibility/bring-limit.ts';
import { recordPersonUpload } from '../../../visibility/person-uploads.ts';
import { personChatView } from '../../callers/chat-caller.ts';

interface PersonChunk extends Omit<UploadChunk, 'mime' | 'owner'> {
  /** Empty when the upload is for no chat. */
  conversationId: string;
}

/** A colleague's chunk of `files.uploadChunk`. The finished file is recorded as theirs, which lets them attach it. */
export async function personUpload(
  services: Services,
  person: Person,
  deviceId: string,
  { conversationId, ...chunk }: PersonChunk,
): Promise<ChunkReceipt> {
  if (conversationId) personChatView(services, person).reads(conversationId);
  if (chunk.index === 0) refuseFlood(services, person.id, 'files');
  const name = safeFileName(chunk.name);
  const receipt = await services.uploads.people.chunk({ ...chunk, name, owner: `person:${person.id}:${deviceId}` });
  if (!receipt.file) return receipt;

  const file = { ...receipt.file, name, createdAt: services.clock.now() };
  recordPersonUpload(services.db, person.id, conversationId, file);
  return { ...receipt, file };
}
