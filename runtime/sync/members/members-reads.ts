import { OstrelError } from '../../../common/errors.ts';
import { humanId, isPersonId } from '../../../common/ids.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { isUnknownPeerMethod } from '../../devices/link/unknown-peer-method.ts';
import type { Services } from '../../services.ts';
import { companyPcOf } from '../../visibility/company-chats.ts';

type Needs = Pick<Services, 'bus' | 'chats' | 'db' | 'devices' | 'kv' | 'log' | 'pcs' | 'sync'>;

const mostChats = 300;

/**
 * What a colleague or partner has read on a phone, which is linked with the owner's PCs, is read on their own PC, and the other
 * way round. Nobody else's PC gets the mark, so it goes beside the records, as the line up to which they have read.
 */
export function shareMembersReads(services: Needs): () => void {
  const { bus, chats, devices, log, pcs, sync } = services;
  const known = new Map<string, number>();
  /** By chat and reader: a line that they have read, and that has yet to come here. */
  const awaited = new Map<string, string>();
  /** By PC and reader: the chats of which that PC is told next. */
  const untold = new Map<string, Set<string>>();

  /** The PCs with which the phones of this one's person are linked, too. */
  const elsewhere = () => (pcs.person() === humanId ? pcs.ofCompany() : pcs.own((pc) => pcs.whoAt(pc) === humanId));

  /** A member's private chats are no matter of the company's. */
  const isPrivate = (chatId: string) =>
    pcs.isMembers() && chats.get(chatId) !== undefined && companyPcOf(services, chatId) === undefined;

  async function tell(pcId: string, readerId: string, chatIds: readonly string[]): Promise<void> {
    try {
      const { reads } = asObject(
        await devices.call(pcId, 'people.reads', { reads: marksOf(services, readerId, chatIds), person: readerId }),
      );
      take(readerId, reads);
    } catch (error) {
      // There, each device keeps its own marks.
      if (!isUnknownPeerMethod(error)) throw error;
    }
  }

  /** Of many chats at once, as a PC joins or comes back. */
  async function tellSoon(pcId: string, readerId: string, chatIds: readonly string[]): Promise<void> {
    const key = `${pcId}/${readerId}`;
    const isTelling = untold.has(key);
    const waiting = untold.get(key) ?? new Set();
    for (const chatId of chatIds) waiting.add(chatId);
    untold.set(key, waiting);
    if (isTelling) return;
    while (waiting.size > 0) {
      await nextRound();
      const next = [...waiting].slice(0, mostChats);
      for (const chatId of next) waiting.delete(chatId);
      await guardedAsync(log, 'what a member has read was not told', () => tell(pcId, readerId, next));
    }
    untold.delete(key);
  }

  function take(readerId: string, reads: unknown): string[] {
    const given = Object.entries(asObject(reads)).slice(0, mostChats);
    return given.flatMap(([chatId, lineId]) => {
      if (isPrivate(chatId)) return [];
      takeMark(chatId, readerId, asText(lineId));
      return chatId;
    });
  }

  function takeMark(chatId: string, readerId: string, lineId: string): void {
    if (!lineId) return;
    const key = `${chatId}/${readerId}`;
    const taken = chats.conversationStore.takeRead(chatId, readerId, lineId);
    if (taken !== 'missing' && awaited.get(key) === lineId) awaited.delete(key);
    if (taken === 'moved') chats.emitConversation(chatId);
    if (taken !== 'missing') return;
    // Who reads a line as it comes may be quicker than the line.
    awaited.set(key, lineId);
    if (awaited.size > mostChats) awaited.delete(awaited.keys().next().value ?? '');
  }

  devices.register('people.reads', (sent, caller) => {
    const pc = pcs.store.get(caller);
    const { person } = asObject(sent);
    // Among those who lead the company, all records name a partner alike.
    const partner = () => [pcs.person(), pc && pcs.whoAt(pc)].find((id) => id === person && id !== humanId);
    const isCompanys = pcs.ofCompany().some(({ id }) => id === caller);
    const readerId = pc && (isCompanys ? pcs.person() : (pcs.memberAt(pc) ?? partner()));
    if (!readerId)
      throw new OstrelError('forbidden', 'Only a member’s PC and the company’s tell each other what they have read.');
    return { reads: marksOf(services, readerId, take(readerId, asObject(sent).reads)) };
  });
  const stops = [
    bus.on('ids.moved', () => known.clear()),
    bus.on('conversation.upserted', ({ id, members }) => {
      for (const { kind, memberId, readSeq } of members) {
        const lineId = awaited.get(`${id}/${memberId}`);
        if (lineId && !isPrivate(id)) takeMark(id, memberId, lineId);
        if (kind !== 'human' || readSeq <= (known.get(`${id}/${memberId}`) ?? 0)) continue;
        known.set(`${id}/${memberId}`, readSeq);
        if (isPrivate(id)) continue;
        const isHere = memberId === pcs.person();
        const online = (isHere ? elsewhere() : isPersonId(memberId) ? pcs.of(memberId) : []).filter((pc) =>
          devices.isOnline(pc.id),
        );
        // The company's PCs tell each other.
        for (const pc of isHere ? online.slice(0, 1) : online) void tellSoon(pc.id, memberId, [id]);
      }
    }),
    sync.links.join({
      steady({ id }) {
        if (elsewhere().some((pc) => pc.id === id)) void tellSoon(id, pcs.person(), latestOfCompany(services));
      },
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

/** Empty for a chat where they have read nothing: the other PC may know better, and answers for what it is told of. */
function marksOf({ chats }: Needs, readerId: string, chatIds: readonly string[]): JsonObject {
  return Object.fromEntries(chatIds.map((id) => [id, chats.conversationStore.readLineOf(id, readerId) ?? '']));
}

/** The chats that this PC's person is in. On a PC that leads the company, all are the company's. */
function latestOfCompany({ db, pcs }: Needs): readonly string[] {
  const rows = db.all(
    `SELECT c.id FROM members JOIN conversations c ON c.id = conversation_id
     WHERE member_id = :reader AND left_at IS NULL AND (:isMembers = 0 OR EXISTS (
       SELECT 1 FROM kv WHERE ns = 'sync.origin' AND key = 'conversations/' || c.id))
     ORDER BY last_message_at DESC LIMIT :mostChats`,
    { reader: pcs.person(), isMembers: Number(pcs.isMembers()), mostChats },
  );
  return rows.map(({ id }) => String(id));
}
