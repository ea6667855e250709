import { fitsOnPhone } from '../../../common/devices/phone-copy.ts';
import type { NumbersLists, UserEntry } from '../../../common/records/numbers.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { withoutPrivateFacts } from '../../../common/records/user-facts.ts';
import { parseStamp } from '../../../common/stamps.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { postNote } from '../../org/chats/lines/post-status-line.ts';
import type { Services } from '../../services.ts';
import { admittedEntry } from '../kinds/lists/list-kinds.ts';
import { chatNotHere } from '../kinds/tables/require-chat.ts';
import type { Admitted, SyncGates } from '../sync-gates.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { CompanyRecords } from './company-records.ts';
import { fromCompany } from './from-company.ts';
import { fromMember } from './from-members.ts';
import { GivenRecords } from './given-records.ts';
import { memberReads } from './member-reads.ts';
import { isPlanShared, isSharedAmongOwn } from './own-devices.ts';
import { withPhoneFacts } from './phone-facts.ts';
import { type Seat, seatOf } from './seat.ts';
import { settledUnit } from './settled-unit.ts';
import { toCompany } from './to-company.ts';
import { isMember, toMember } from './to-members.ts';
import { noteToldLine } from './told-lines.ts';

const told = 'sync.untaken';

type Needs = Pick<
  Services,
  | 'clock'
  | 'log'
  | 'paths'
  | 'db'
  | 'kv'
  | 'bus'
  | 'settings'
  | 'numbers'
  | 'pcs'
  | 'sync'
  | 'files'
  | 'agents'
  | 'wakes'
  | 'notifications'
  | 'chats'
  | 'delivery'
  | 'tasks'
  | 'scheduler'
  | 'agentCore'
  | 'accounts'
  | 'devices'
  | 'turns'
  | 'workStop'
  | 'calendar'
  | 'people'
  | 'calls'
>;

/** Which device gets a record, and what is taken from it. */
export class CompanyGates implements SyncGates {
  readonly given: GivenRecords;
  readonly company: CompanyRecords;
  readonly #untaken: UntakenChats;
  readonly #seats = new Map<number, [Seat, Seat] | undefined>();
  #readAt = -1;
  #inStep?: { from: SyncPeer; seats: [Seat, Seat] | undefined };

  constructor(private readonly services: Needs) {
    this.given = new GivenRecords(services);
    this.company = new CompanyRecords(services);
    this.#untaken = new UntakenChats(services, this.company);
  }

  outgoing(unit: SyncUnitWire, to: SyncPeer): SyncUnitWire | undefined {
    const { services } = this;
    const seats = this.seats(to);
    if (!seats) return undefined;
    if (seats[1].isPc) return this.#outgoing(unit, to, seats);
    const sent = fitsOnPhone(unit, services.clock.now()) ? this.#outgoing(unit, to, seats) : undefined;
    return sent && withPhoneFacts(services, sent, unit.id);
  }

  #outgoing(unit: SyncUnitWire, to: SyncPeer, seats: [Seat, Seat]): SyncUnitWire | undefined {
    const { services } = this;
    const [here, there] = seats;
    if (isPlanData(unit)) return isPlanShared(services, unit.id, here, there) ? unit : undefined;
    if (unit.k === 'users' && unit.s) return { ...unit, s: { ...this.#listed(unit.s as unknown as UserEntry, seats) } };
    if (unit.k === 'users' || unit.k === 'devices') return unit;
    if (here.personId === there.personId) {
      if (!isSharedAmongOwn(services, unit, seats, to)) return undefined;
      return here.personId ? this.company.withOrigin(unit) : unit;
    }
    if (isMember(there)) return here.personId ? undefined : toMember(services, this.given, unit, to, [here, there]);
    return there.isUnproven ? undefined : toCompany(services, this.company, unit, to, here.user);
  }

  incoming(wire: SyncUnitWire, from: SyncPeer): Admitted | undefined {
    const { services } = this;
    const seats = this.#seatsInStep(wire.k, from);
    if (!seats) return undefined;
    const [here, there] = seats;
    // Clocks differ, but a member's time from far ahead would keep every later change out.
    const latest = there.personId && !here.personId ? services.clock.now() + dayMs : wire.at;
    const unit = { ...wire, at: Math.min(wire.at, latest) };
    if (!there.isPc && parseStamp(unit.v)?.device !== from.device) return undefined;
    if (isPlanData(unit)) return isPlanShared(services, unit.id, here, there) ? { wire: unit } : undefined;
    if (unit.k === 'users' || unit.k === 'devices') {
      const entry = admittedEntry(services, unit, from)?.entry;
      return entry && { wire: { ...unit, s: { ...entry } }, personId: here.personId ? undefined : there.personId };
    }
    noteToldLine(services, unit, seats);
    if (here.personId === there.personId) {
      if (!isSharedAmongOwn(services, unit, seats, from)) return undefined;
      if (here.personId && typeof unit.o === 'string') this.company.noteOrigin(unit, unit.o);
      return { wire: here.personId ? unit : settledUnit(services, unit, from) };
    }
    if (isMember(there))
      return here.personId ? undefined : fromMember(services, this.given, unit, from, there.personId);
    return here.personId ? fromCompany(services, this.company, unit, from, here.personId) : undefined;
  }

  sent(units: readonly SyncUnitWire[], to: SyncPeer): void {
    const seats = this.seats(to);
    if (!seats || seats[0].personId || !isMember(seats[1])) return;
    for (const unit of units) this.given.note(to, unit);
  }

  failed(units: readonly { kind: string; key: string; why?: unknown }[], by: SyncPeer): void {
    const [here, there] = this.seats(by) ?? [];
    if (!here?.personId || there?.personId) return;
    for (const { kind, key, why } of units) if (kind === 'messages') this.#untaken.lineFailed(key, why);
  }

  /** Both sides agree on everybody's number, but an agent's name is only for those who know it. */
  lists({ users, devices }: NumbersLists, to: SyncPeer | undefined): NumbersLists {
    const seats = to && this.seats(to);
    return { users: users.map((user) => this.#listed(user, seats)), devices };
  }

  #listed(user: UserEntry, seats: [Seat, Seat] | undefined): UserEntry {
    if (user.kind !== 'ai') return user;
    if (!seats) return withoutPrivateFacts(user);
    const [here, there] = seats;
    if (here.personId === there.personId) return user;
    const agent = { k: 'agents', id: user.ref };
    const isKnown = isMember(there)
      ? !here.personId && memberReads(this.services, agent, there.personId)
      : this.company.has(agent);
    return isKnown ? user : withoutPrivateFacts(user);
  }

  /** This device's and the other one's. */
  seats({ device }: SyncPeer): [Seat, Seat] | undefined {
    const { db, numbers, workStop } = this.services;
    // Its links go on only to say that it left.
    if (workStop.isRemoved) return undefined;
    if (this.#readAt !== db.writes) this.#seats.clear();
    this.#readAt = db.writes;
    if (!this.#seats.has(device)) {
      const [here, there] = [seatOf(db, numbers.self()?.device ?? 0), seatOf(db, device)];
      this.#seats.set(device, here && there && [here, there]);
    }
    return this.#seats.get(device);
  }

  /** Many records come in one step, and only those of these kinds change who sits where. */
  #seatsInStep(kind: string, from: SyncPeer): [Seat, Seat] | undefined {
    if (['users', 'devices', 'people'].includes(kind)) {
      this.#inStep = undefined;
      return this.seats(from);
    }
    if (this.#inStep?.from !== from) {
      this.#inStep = { from, seats: this.seats(from) };
      queueMicrotask(() => (this.#inStep = undefined));
    }
    return this.#inStep?.seats;
  }
}

/** On a member's PC: a chat that the company does not take up says so, or its lines would wait for an answer for ever. */
class UntakenChats {
  /** A line may only have come before its chat, so the company gets it a second time first. */
  readonly #failed = new Set<string>();

  constructor(
    private readonly services: Pick<Services, 'clock' | 'log' | 'db' | 'kv' | 'bus' | 'chats' | 'delivery'>,
    private readonly company: CompanyRecords,
  ) {}

  lineFailed(id: string, why?: unknown): void {
    const { chats, kv, clock } = this.services;
    const chatId = chats.message(id)?.conversationId;
    if (!chatId || why !== chatNotHere || kv.has(told, chatId)) return;
    if (!this.#failed.has(id)) {
      this.#failed.add(id);
      return;
    }
    kv.set(told, chatId, true, clock.now());
    postNote(this.services, chatId, this.#reason(chatId));
  }

  #reason(id: string): string {
    // It has removed the to-do, or had it when it made the backup that it put back.
    if (this.company.has({ k: 'tasks', id })) return 'The company no longer has this to-do, so nobody there reads it.';
    if (this.company.has({ k: 'conversations', id }))
      return 'The company no longer has this chat, so nobody there reads it.';
    return 'The company does not take up this chat, so nobody there reads it. Ask its owner whether you may start chats.';
  }
}

function isPlanData({ k }: SyncUnitWire): boolean {
  return k === 'readings' || k === 'logins';
}
