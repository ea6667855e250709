import { randomBytes } from 'node:crypto';
import { externalName, externalSafeName } from '../../../common/chats/external-ids.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { Services } from '../../services.ts';
import { insertToken } from '../../storage/devices/token-rows.ts';
import { refuseArchived } from '../chats/archiving.ts';

interface Admission {
  conversationId: string;
  name: string;
  /** It may post important lines. */
  trusted?: boolean;
  /** An automatic sender: it only posts, and only as itself. */
  sendOnly?: boolean;
}

/** Lets an outside agent into one chat. Only the token's hash is stored, so this answer is its only copy. */
export function connectExternalAgent(
  services: Pick<Services, 'clock' | 'db' | 'chats'>,
  admission: Admission,
): { memberId: string; token: string } {
  const { conversationId, name, trusted, sendOnly } = admission;
  const chat = services.chats.require(conversationId);
  if (chat.settings.system) throw new OstrelError('forbidden', 'External agents cannot join this chat.');
  refuseArchived(chat);

  const key = randomBytes(5).toString('hex');
  const memberId = sendOnly
    ? `ext:api:auto-${key}:${externalSafeName(name, 'Automatic-sender')}`
    : `ext:api:${key}:${externalSafeName(name)}`;
  return services.db.tx(() => {
    // The member comes first: a token older than its member's joining is not accepted.
    services.chats.setMembers(conversationId, { add: [memberId] }, humanId);
    const { token } = insertToken(services.db, {
      kind: 'external-agent',
      deviceId: memberId,
      scope: { conversationId, ...(trusted && { trusted }), ...(sendOnly && { sendOnly }) },
      name: externalName(memberId),
      at: services.clock.now(),
    });
    return { memberId, token };
  });
}
