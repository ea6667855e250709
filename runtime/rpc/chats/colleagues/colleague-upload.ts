import type { ChunkReceipt } from '../../../../common/methods/files.ts';
import type { Person } from '../../../../common/records/person.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { safeFileName } from '../../../../machine/files/safe-file-name.ts';
import type { UploadChunk } from '../../../media/store/upload-staging.ts';
import type { Services } from '../../../services.ts';
import { refuseFlood } from '../../../visibility/bring-limit.ts';
import { recordColleagueUpload } from '../../../visibility/colleague-uploads.ts';
import { colleagueChatView } from '../../callers/chat-caller.ts';

interface ColleagueChunk extends Omit<UploadChunk, 'mime' | 'owner'> {
  /** Empty when the upload is for no chat. */
  conversationId: string;
}

/** A colleague's chunk of `files.uploadChunk`. The finished file is recorded as theirs, which lets them attach it. */
export async function colleagueUpload(
  services: Services,
  colleague: Person,
  deviceId: string,
  { conversationId, ...chunk }: ColleagueChunk,
): Promise<ChunkReceipt> {
  if (conversationId) colleagueChatView(services, colleague).reads(conversationId);
  if (chunk.index === 0) refuseFlood(services, colleague.id, 'files');
  refuseFlood(services, colleague.id, 'megabytes', Math.ceil(chunk.bytes.length / mebibyte));
  const name = safeFileName(chunk.name);
  const receipt = await services.uploads.people.chunk({ ...chunk, name, owner: `person:${colleague.id}:${deviceId}` });
  if (!receipt.file) return receipt;

  const file = { ...receipt.file, name, createdAt: services.clock.now() };
  recordColleagueUpload(services.db, colleague.id, conversationId, file);
  return { ...receipt, file };
}
