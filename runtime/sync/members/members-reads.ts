import { OstrelError } from '../../../common/errors.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { companysAmong } from '../../visibility/company-chats.ts';

type Needs = Pick<Services, 'bus' | 'chats' | 'db' | 'devices' | 'kv' | 'log' | 'pcs' | 'sync'>;

const mostChats = 300;

/**
 * What a member has read on a phone, which is linked with the company's PCs, is read on their own PC, and the other way round.
 * The two hold records of their own of a chat, so its mark goes beside them, as the line up to which they have read.
 */
export function shareMembersReads(services: Needs): () => void {
  const { bus, chats, devices, log, pcs, sync } = services;
  const known = new Map<string, number>();
  const online = (ids: readonly { id: string }[]) => ids.find(({ id }) => devices.isOnline(id))?.id;

  async function tell(pcId: string, readerId: string, chatIds: readonly string[]): Promise<void> {
    try {
      const { reads } = asObject(
        await devices.call(pcId, 'people.reads', { reads: marksOf(services, readerId, chatIds) }),
      );
      take(readerId, reads);
    } catch (error) {
      // There, each device keeps its own marks.
      if (!(error instanceof OstrelError && error.message.startsWith('Unknown peer method'))) throw error;
    }
  }
  const tellSoon = (...args: Parameters<typeof tell>) =>
    void guardedAsync(log, 'what a member has read was not told', () => tell(...args));

  function take(readerId: string, reads: unknown): string[] {
    const given = Object.entries(asObject(reads)).slice(0, mostChats);
    for (const [chatId, lineId] of given)
      if (chats.conversationStore.takeRead(chatId, readerId, asText(lineId)) === 'moved')
        chats.emitConversation(chatId);
    return given.map(([chatId]) => chatId);
  }

  devices.register('people.reads', (sent, caller) => {
    const pc = pcs.store.get(caller);
    const readerId = pc && (pcs.isFirms(pc) ? pcs.person() : pcs.memberAt(pc));
    if (!readerId)
      throw new OstrelError('forbidden', 'Only a member’s PC and the company’s tell each other what they have read.');
    return { reads: marksOf(services, readerId, take(readerId, asObject(sent).reads)) };
  });
  const stops = [
    bus.on('conversation.upserted', ({ id, members }) => {
      for (const { kind, memberId, readSeq } of members) {
        if (kind !== 'human' || readSeq <= (known.get(`${id}/${memberId}`) ?? 0)) continue;
        known.set(`${id}/${memberId}`, readSeq);
        const isHere = memberId === pcs.person();
        const pcId = online(isHere ? pcs.ofCompany() : pcs.of(memberId).filter((pc) => pcs.memberAt(pc) === memberId));
        if (pcId && (!isHere || companysAmong(services, 'conversations', [id]).has(id))) tellSoon(pcId, memberId, [id]);
      }
    }),
    sync.links.join({
      steady({ id }) {
        const pc = pcs.store.get(id);
        if (pc && pcs.isFirms(pc)) tellSoon(id, pcs.person(), latestOfCompany(services));
      },
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

function marksOf({ chats }: Needs, readerId: string, chatIds: readonly string[]): JsonObject {
  const marks = chatIds.flatMap((chatId) => {
    const read = chats.conversationStore.syncMembers(chatId).find(({ member_id }) => member_id === readerId)?.read_id;
    return read ? [[chatId, read] as const] : [];
  });
  return Object.fromEntries(marks);
}

function latestOfCompany(services: Needs): string[] {
  const rows = services.db.all('SELECT id FROM conversations ORDER BY last_message_at DESC LIMIT ?', [mostChats]);
  const ids = rows.map(({ id }) => String(id));
  const companys = companysAmong(services, 'conversations', ids);
  return ids.filter((id) => companys.has(id));
}
