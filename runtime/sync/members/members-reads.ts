import { OstrelError } from '../../../common/errors.ts';
import { humanId, isPersonId } from '../../../common/ids.ts';
import { asObject, type JsonObject } from '../../../common/json.ts';
import type { VersionVector } from '../../../common/records/sync-unit.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { isUnknownPeerMethod } from '../../devices/link/unknown-peer-method.ts';
import type { Services } from '../../services.ts';
import { companyPcOf } from '../../visibility/company-chats.ts';
import { markToWire, type ReadMark, ReadMarks, readMark } from '../read-marks.ts';
import { readHeldVersions } from '../records/claims.ts';

type Needs = Pick<Services, 'bus' | 'chats' | 'clock' | 'db' | 'devices' | 'kv' | 'log' | 'pcs' | 'sync'>;

interface Told {
  mark: ReadMark;
  /** What had come to the PC that tells of it. */
  held: VersionVector;
}

const mostChats = 300;

/**
 * What a colleague or partner has read on a phone, which is linked with the owner's PCs, is read on their own PC, and the other
 * way round. Nobody else's PC gets the mark, so it goes beside the records.
 */
export function shareMembersReads(services: Needs): () => void {
  const { bus, chats, devices, log, pcs, sync } = services;
  const known = new Map<string, number>();
  const marks = new ReadMarks(services);
  /** By chat and reader: a mark whose line has yet to come here. */
  const awaited = new Map<string, Told>();
  /** By PC and reader: the chats of which that PC is told next. */
  const untold = new Map<string, Set<string>>();

  /** The PCs with which the phones of this one's person are linked, too. */
  const elsewhere = () => (pcs.person() === humanId ? pcs.ofCompany() : pcs.own((pc) => pcs.whoAt(pc) === humanId));

  /** A member's private chats are no matter of the company's. */
  const isPrivate = (chatId: string) =>
    pcs.isMembers() && chats.get(chatId) !== undefined && companyPcOf(services, chatId) === undefined;

  async function tell(pcId: string, readerId: string, chatIds: readonly string[]): Promise<void> {
    try {
      const ours = { ...told(readerId, chatIds), person: readerId };
      take(readerId, pcId, asObject(await devices.call(pcId, 'people.reads', ours)));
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

  /** Empty for a chat where they have read nothing: the other PC may know better, and answers for what it is told of. */
  function told(readerId: string, chatIds: readonly string[]): JsonObject {
    const all = chatIds.map((id) => ({ id, mark: marks.of(id, readerId).get(readerId) }));
    const reads = Object.fromEntries(all.map(({ id, mark }) => [id, mark?.id ?? '']));
    // Older versions read the lines alone.
    const whole = Object.fromEntries(all.flatMap(({ id, mark }) => (mark ? [[id, markToWire(mark)]] : [])));
    return chatIds.length > 0 ? { reads, marks: whole, held: sync.records.vector() } : { reads };
  }

  function take(readerId: string, pcId: string, said: JsonObject): string[] {
    const given = Object.entries(asObject(said.reads)).slice(0, mostChats);
    const whole = asObject(said.marks);
    const peer = sync.records.peer(pcId);
    const held = !peer
      ? {}
      : said.held
        ? readHeldVersions(sync.records, said.held, peer)
        : sync.records.seen.of(peer.device);
    return given.flatMap(([chatId, lineId]) => {
      if (isPrivate(chatId)) return [];
      const mark = readMark(whole[chatId]) ?? readMark([lineId]);
      if (mark) takeMark(chatId, readerId, { mark, held });
      return chatId;
    });
  }

  function takeMark(chatId: string, readerId: string, read: Told): void {
    const key = `${chatId}/${readerId}`;
    if (chats.message(read.mark.id)?.conversationId === chatId) {
      if (awaited.get(key)?.mark.id === read.mark.id) awaited.delete(key);
      if (marks.take(chatId, readerId, read.mark, read.held)) chats.emitConversation(chatId);
      return;
    }
    // Who reads a line as it comes may be quicker than the line.
    awaited.set(key, read);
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
    return told(readerId, take(readerId, caller, asObject(sent)));
  });
  const stops = [
    bus.on('ids.moved', () => {
      known.clear();
      awaited.clear();
    }),
    bus.on('conversation.upserted', ({ id, members }) => {
      for (const { kind, memberId, readSeq } of members) {
        const read = awaited.get(`${id}/${memberId}`);
        if (read && chats.message(read.mark.id) && !isPrivate(id)) takeMark(id, memberId, read);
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
