import { OstrelError } from '../../../common/errors.ts';
import { humanId, isPersonId } from '../../../common/ids.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { companysAmong } from '../../visibility/company-chats.ts';

type Needs = Pick<Services, 'bus' | 'chats' | 'db' | 'devices' | 'kv' | 'log' | 'pcs' | 'sync'>;

const mostChats = 300;

/**
 * What a colleague or partner has read on a phone, which is linked with the owner's PCs, is read on their own PC, and the other
 * way round. Nobody else's PC gets the mark, so it goes beside the records, as the line up to which they have read.
 */
export function shareMembersReads(services: Needs): () => void {
  const { bus, chats, devices, log, pcs, sync } = services;
  const known = new Map<string, number>();
  const online = (ids: readonly { id: string }[]) => ids.find(({ id }) => devices.isOnline(id))?.id;

  /** The PCs with which the phones of this one's person are linked, too. */
  const elsewhere = () => (pcs.person() === humanId ? pcs.ofCompany() : pcs.own((pc) => pcs.whoAt(pc) === humanId));

  async function tell(pcId: string, readerId: string, chatIds: readonly string[]): Promise<void> {
    try {
      const { reads } = asObject(
        await devices.call(pcId, 'people.reads', { reads: marksOf(services, readerId, chatIds), person: readerId }),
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
    const { person } = asObject(sent);
    // Among those who lead the company, all records name a partner alike.
    const partner = () => [pcs.person(), pc && pcs.whoAt(pc)].find((id) => id === person && id !== humanId);
    const readerId = pc && (pcs.isFirms(pc) ? pcs.person() : (pcs.memberAt(pc) ?? partner()));
    if (!readerId)
      throw new OstrelError('forbidden', 'Only a member’s PC and the company’s tell each other what they have read.');
    return { reads: marksOf(services, readerId, take(readerId, asObject(sent).reads)) };
  });
  const stops = [
    bus.on('ids.moved', () => known.clear()),
    bus.on('conversation.upserted', ({ id, members }) => {
      for (const { kind, memberId, readSeq } of members) {
        if (kind !== 'human' || readSeq <= (known.get(`${id}/${memberId}`) ?? 0)) continue;
        known.set(`${id}/${memberId}`, readSeq);
        const isHere = memberId === pcs.person();
        const pcId = online(isHere ? elsewhere() : isPersonId(memberId) ? pcs.of(memberId) : []);
        if (pcId && (!isHere || ofCompany(services, [id]).length > 0)) tellSoon(pcId, memberId, [id]);
      }
    }),
    sync.links.join({
      steady({ id }) {
        if (elsewhere().some((pc) => pc.id === id)) tellSoon(id, pcs.person(), latestOfCompany(services));
      },
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

/** Empty for a chat where they have read nothing: the other PC may know better, and answers for what it is told of. */
function marksOf({ chats }: Needs, readerId: string, chatIds: readonly string[]): JsonObject {
  const markIn = (chatId: string) =>
    chats.conversationStore.syncMembers(chatId).find(({ member_id }) => member_id === readerId)?.read_id;
  return Object.fromEntries(chatIds.map((chatId) => [chatId, asText(markIn(chatId))]));
}

function latestOfCompany(services: Needs): readonly string[] {
  const rows = services.db.all('SELECT id FROM conversations ORDER BY last_message_at DESC LIMIT ?', [mostChats]);
  const ids = rows.map(({ id }) => String(id));
  return ofCompany(services, ids);
}

/** On a PC that leads the company, all are. */
function ofCompany({ kv, pcs }: Needs, ids: readonly string[]): readonly string[] {
  if (pcs.person() !== humanId) return ids;
  const companys = companysAmong({ kv }, 'conversations', ids);
  return ids.filter((id) => companys.has(id));
}
