import type { LineReceipt } from '../../common/chats/method-answers.ts';
import { isPersonId } from '../../common/ids.ts';
import type { Member } from '../../common/records/conversation.ts';
import type { Message } from '../../common/records/message.ts';
import type { DeviceEntry, OwnNumbers } from '../../common/records/numbers.ts';
import { parseStamp } from '../../common/stamps.ts';
import type { Services } from '../services.ts';
import { SyncUnits } from '../storage/sync-units/sync-units.ts';
import { colleagueReadsAt } from '../visibility/chat-access.ts';
import { CompanyRecords } from './members/company-records.ts';
import { seatOf } from './members/seat.ts';
import { isSaidAmongOwn } from './members/to-company.ts';
import { SyncSeen } from './records/sync-seen.ts';

/** No receipt is ever sent: what sync knows of each device is the receipt. A line it has not taken up has none. */
export function lineReceipts(
  services: Services,
  chatId: string,
  lineIds: readonly string[],
): Record<string, LineReceipt> {
  const self = services.numbers.self();
  if (!self) return {};
  const [units, seen] = [new SyncUnits(services.db), new SyncSeen(services.db)];
  const others = services.numbers.devices().filter(({ n }) => n !== self.device);
  const readers = services.chats
    .members(chatId)
    .map((member) => ({ id: member.memberId, sees: seesOn(services, self, member) }));

  const receipts = lineIds.flatMap((id): [string, LineReceipt][] => {
    const unit = units.get('messages', id);
    if (!unit || unit.gone) return [];
    const line = services.chats.message(id);
    const holders = others.filter(({ n }) => seen.holds(n, unit.v) && line && mayHold(services, self, n, line, unit.v));
    const members = readers.filter(({ sees }) => line && sees(holders, line)).map(({ id }) => id);
    return [[id, { on: holders.map(({ name }) => name), members }]];
  });
  return Object.fromEntries(receipts);
}

/** A device claims what it was sent, and also what was kept from it. */
function mayHold(services: Services, self: OwnNumbers, device: number, line: Message, version: string): boolean {
  const { db, chats } = services;
  const [here, there] = [seatOf(db, self.device), seatOf(db, device)];
  if (!here || !there) return false;
  const { conversationId: id } = line;
  if (here.personId === there.personId) return true;
  if (!there.personId) {
    // What the company takes of a member comes back under a version of its own.
    if (parseStamp(version)?.user === self.user) return false;
    const company = new CompanyRecords(services);
    return company.has({ k: 'conversations', id }) && !isSaidAmongOwn(services, company, line);
  }
  if (here.personId) return chats.isMember(id, there.personId);
  return colleagueReadsAt(db, there.personId, id, line.createdAt);
}

/**
 * An agent sees a line on the PC it runs on, a person on any device of theirs; this PC always holds it. A phone or browser holds
 * nothing, and shows what this PC has while it is there.
 */
function seesOn(
  services: Services,
  self: OwnNumbers,
  { memberId, kind, readSeq }: Member,
): (holders: DeviceEntry[], line: Message) => boolean {
  if (kind !== 'agent') {
    const { numbers } = services;
    const user = numbers.userOf(memberId)?.n;
    const pages = isPersonId(memberId) ? services.people.tokens.devices(memberId) : [];
    const isShown = ({ createdAt }: Message) =>
      pages.some(({ id, lastSeenAt = 0 }) => lastSeenAt >= createdAt || services.devices.isOnline(id));
    return (holders, line) =>
      user === self.user || holders.some((device) => device.user === user) || readSeq >= line.seq || isShown(line);
  }
  const homeId = services.agents.get(memberId)?.deviceId;
  const key = homeId && services.pcs.store.get(homeId)?.publicKey;
  const home = key ? services.numbers.deviceByKey(key)?.n : undefined;
  return (holders) => !homeId || home === self.device || holders.some(({ n }) => n === home);
}
