import { maxLineSecrets } from '../../../common/chats/line-limits.ts';
import { readOptionalIdList, rejectParam } from '../../../common/fields/params.ts';
import type { Services } from '../../services.ts';

/** The `secrets` of a line or a draft. Naming a secret of another chat would hand it to this chat's members. */
export function readChatSecretIds(services: Services, chatId: string, secrets: unknown): string[] {
  const ids = readOptionalIdList({ secrets }, 'secrets', maxLineSecrets) ?? [];
  if (ids.length === 0) return ids;
  if (ids.every((id) => services.secrets.find(id)?.row.conversationId === chatId)) return ids;
  return rejectParam('secrets', 'secrets captured in this chat');
}
