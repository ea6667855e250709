import { asNumber, type JsonObject } from '../../../../common/json.ts';
import type { NumberedList } from '../../../../common/records/numbers.ts';
import { isPersonRole } from '../../../../common/records/person.ts';
import { entryWithinRights, type ListedEntry } from '../../../devices/company/entries-within-rights.ts';
import { listedRemoval, takesNewDevices } from '../../../devices/company/lists-within-rights.ts';
import { computerName } from '../../../devices/computer-name.ts';
import type { Services } from '../../../services.ts';
import { mark } from '../../../storage/sync-units/mark-changes.ts';
import { ComesAgain } from '../../members/piles.ts';
import type { SyncPeer } from '../../sync-peer.ts';
import type { Arrival, HowWritten, RecordKind } from '../sync-kind.ts';

type Needs = Pick<Services, 'kv' | 'numbers' | 'pcs' | 'devices' | 'clock' | 'bus' | 'db' | 'sync'>;

/** No name, id or key is longer. Another PC, also a colleague's, may say anything. */
const maxChars = 200;

/** The company's users and devices, each entry by itself under its number. */
export function listKinds(services: Needs): RecordKind[] {
  return [new ListKind(services, 'users'), new ListKind(services, 'devices')];
}

/** What the device says of a user or device, as far as it may. Nothing for what is not for it to say. */
export function admittedEntry(
  { numbers, clock }: Needs,
  given: { k: string; id: string; s: JsonObject | null },
  from: { device: number },
): ListedEntry | undefined {
  const entry = given.s && readEntry(given.k === 'users' ? 'users' : 'devices', given.id, given.s);
  return entry ? entryWithinRights(numbers, entry, { by: from.device, now: clock.now() }) : undefined;
}

class ListKind implements RecordKind {
  constructor(
    private readonly services: Needs,
    readonly name: NumberedList,
  ) {}

  keys(): string[] {
    const { numbers } = this.services;
    const entries = this.name === 'users' ? numbers.users() : numbers.devices({ withRemoved: true });
    return entries.map(({ n }) => String(n));
  }

  read(key: string): JsonObject | undefined {
    const { numbers } = this.services;
    const n = numberOf(key);
    const entry = n === undefined ? undefined : this.name === 'users' ? numbers.user(n) : numbers.device(n);
    return entry && { ...entry };
  }

  /** Each PC has known the owner since its own first start. */
  compared({ addedAt, ...entry }: JsonObject): JsonObject {
    return this.name === 'users' ? entry : { ...entry, addedAt };
  }

  has(key: string): boolean {
    return this.read(key) !== undefined;
  }

  write(key: string, state: JsonObject, { from, at, local }: Arrival): HowWritten {
    const { numbers, clock, devices: mesh } = this.services;
    const given = admittedEntry(this.services, { k: this.name, id: key, s: state }, from);
    if (!given) throw new Error('that device has no say in this');
    const isNew = given.list === 'devices' && !numbers.device(given.entry.n);
    if (isNew && takesNewDevices(this.services, 1) === 0) throw new ComesAgain('more new devices than come in a day');
    // Whoever heard of a removal before the device itself must not let it in.
    const isGone =
      given.list === 'devices' && !numbers.device(given.entry.n) && mesh.hooks.company?.isRemoved(given.entry.key);
    if (given.list === 'devices') given.entry.removedAt = listedRemoval(this.services, given.entry);
    if (isGone && given.list === 'devices') given.entry.removedAt ??= clock.now();
    const ownName = at === 0 && local?.at === 0 ? this.#nameGivenHere(given) : undefined;
    if (ownName !== undefined) given.entry.name = ownName;
    numbers.put(given);
    const isRemovedHere = this.name === 'devices' && this.read(key)?.removedAt !== undefined;
    const isOthers = given.list === 'devices' && given.entry.user !== state.user;
    const isMerged = (isRemovedHere && state.removedAt === undefined) || given.entry.name !== state.name || isOthers;
    return isMerged ? 'merged' : undefined;
  }

  /**
   * On whose word a device is in depends on who tells of it (`toldVoucher`), so the same version may say something else when it
   * comes by another way. Where that is not what was said, the PC that let the device in is asked, or tells the other one.
   */
  heard(
    key: string,
    said: JsonObject,
    taken: JsonObject,
    { from, isKnown }: { from: SyncPeer; isKnown: boolean },
  ): void {
    if (this.name !== 'devices') return;
    const { db, sync, numbers } = this.services;
    const [voucher, known] = [asNumber(taken.addedBy), numbers.device(Number(key))];
    if (known && isKnown && known.addedBy !== voucher) numbers.setAddedBy([known.n], voucher);
    if (voucher === said.addedBy) return;
    const other = voucher === numbers.self()?.device ? from.device : asNumber(said.addedBy);
    db.afterCommit(() => void sync.links.agreeAnew(numbers.device(other ?? 0)?.ref ?? ''));
  }

  /** The other PC has known this one by its host name since before names travelled. */
  #nameGivenHere({ list, entry }: ListedEntry): string | undefined {
    const self = this.services.pcs.self();
    const isNamed = list === 'devices' && entry.ref === self?.id && self.name !== computerName();
    return isNamed ? self.name : undefined;
  }

  /** An entry stays for good: a removed device is one that says so. */
  drop(): void {}

  emit(key: string): void {
    const { pcs, numbers } = this.services;
    const device = this.name === 'devices' ? numbers.device(Number(key)) : undefined;
    if (device) pcs.emit(device.ref);
  }

  /** All else is marked by the write itself. A name that came with another PC's settings is no change of this one. */
  listen(): () => void {
    const { bus, db, numbers } = this.services;
    if (this.name === 'devices') return () => {};
    return bus.on('settings.updated', () => {
      const self = numbers.self();
      if (self) mark(db, 'users', String(self.user));
    });
  }
}

function numberOf(key: string): number | undefined {
  return /^(0|[1-9]\d{0,8})$/.test(key) ? Number(key) : undefined;
}

function readEntry(list: NumberedList, key: string, state: JsonObject): ListedEntry {
  const { n, name, ref, addedAt = 0 } = state;
  const isNamed = n === numberOf(key) && n !== undefined && isShort(name) && isShort(ref);
  if (list === 'users') {
    const { kind, role, status, manager, title } = state;
    const isEntry =
      isOneOf(kind, 'human', 'ai') &&
      isPersonRole(role) &&
      isOneOf(status, 'active', 'archived', 'removed') &&
      (manager === undefined || Number.isSafeInteger(manager)) &&
      (title === undefined || isShort(title));
    if (!isNamed || !isEntry) throw new Error('not a user entry');
  } else {
    const { user, kind, key: publicKey, commOnly, removedAt, addedBy } = state;
    const isEntry =
      Number.isSafeInteger(user) &&
      isOneOf(kind, 'pc', 'phone', 'web') &&
      isShort(publicKey) &&
      typeof commOnly === 'boolean' &&
      [removedAt, addedBy].every((value) => value === undefined || asNumber(value) !== undefined);
    if (!isNamed || !isEntry || asNumber(addedAt) === undefined) throw new Error('not a device entry');
  }
  return { list, entry: { ...state, addedAt } } as ListedEntry;
}

function isShort(value: unknown): value is string {
  return typeof value === 'string' && value.length <= maxChars;
}

function isOneOf(value: unknown, ...options: string[]): boolean {
  return typeof value === 'string' && options.includes(value);
}
