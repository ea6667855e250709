import { errorText } from '../../../common/errors.ts';
import { asNumber, asObject, asText } from '../../../common/json.ts';
import type { Services } from '../../services.ts';
import { colleagueChatAccess } from '../../visibility/chat-access.ts';
import { companyPcOf } from '../../visibility/company-chats.ts';

type Needs = Pick<Services, 'bus' | 'db' | 'devices' | 'kv' | 'log' | 'pcs'>;

/** The notes of a chat stay at the company. Its members' PCs are told of each change, so that an open text there follows. */
export function tellMembersOfNotes(services: Needs): () => void {
  const { bus, db, devices, log, pcs } = services;
  devices.register('notes.changed', (sent) => {
    const { conversationId, version, updatedAt } = asObject(sent);
    const chatId = asText(conversationId);
    // Any other chat's notes are this PC's own.
    if (companyPcOf(services, chatId))
      bus.emit('notes.updated', {
        conversationId: chatId,
        version: asNumber(version) ?? 0,
        updatedAt: asNumber(updatedAt) ?? 0,
      });
    return { ok: true };
  });
  return bus.on('notes.updated', async ({ conversationId, ...news }) => {
    if (companyPcOf(services, conversationId)) return;
    for (const pc of pcs.linked()) {
      const personId = devices.isOnline(pc.id) ? pcs.memberAt(pc) : undefined;
      if (!personId || !colleagueChatAccess(db, personId, conversationId)) continue;
      const told = devices.call(pc.id, 'notes.changed', { conversationId, ...news });
      told.catch((error) =>
        log.debug('a member was not told of changed notes', { peer: pc.id, error: errorText(error) }),
      );
    }
  });
}
