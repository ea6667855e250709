import { linkRole } from '../../../../common/devices/link-role.ts';
import type { PersonRole } from '../../../../common/records/person.ts';
import { mayLink } from '../../mesh/may-link.ts';
import { liveDevice } from '../company-rights.ts';
import type { HonestPc } from './honest-pc.test-support.ts';
import type { KeyHolder } from './key-holder.test-support.ts';

/** Of two names given apart either may stay, on all PCs the same. */
interface Known {
  names: string[];
  role: PersonRole;
}

/** What people really pressed, and whether each honest PC sees it so. */
export class Truth {
  /** Whose each accepted device is, and at whose device the press was. By key. */
  readonly devices = new Map<string, { ref: string; by: string }>();
  readonly people = new Map<string, Known>();
  readonly gone = new Set<string>();
  readonly everLed = new Set(['human']);
  /** The keys of devices whose program does as it likes. */
  readonly bad = new Set<string>();
  /** What went wrong, each kind once. */
  readonly faults = new Map<string, string>();
  readonly #removed = new Set<string>();
  /** Persons with a bad PC: what that brings in is theirs, until it is removed. */
  readonly #badPersons = new Set<string>();
  readonly #checked = new Map<HonestPc, number>();

  constructor(private readonly pcs: readonly HonestPc[]) {}

  removed(key: string): void {
    this.#removed.add(key);
  }

  liedBy({ key, kind }: KeyHolder): void {
    const ref = this.devices.get(key)?.ref;
    if (ref && kind === 'pc') this.#badPersons.add(ref);
  }

  blame(fault: string, about = ''): void {
    if (!this.faults.has(fault)) this.faults.set(fault, about);
  }

  personAt({ self }: HonestPc): string {
    return this.devices.get(self.key)?.ref || 'human';
  }

  /** On each PC: whose each device is, who leads, and who is in. */
  check(): void {
    for (const pc of this.pcs) {
      const { writes } = pc.services.db;
      if (!pc.isOut && this.#checked.get(pc) !== writes) this.#checkAt(pc);
      this.#checked.set(pc, writes);
    }
  }

  #checkAt(pc: HonestPc): void {
    const { numbers, pcs, devices: mesh } = pc.services;
    const mine = this.personAt(pc);
    for (const { ref, role, kind, status } of numbers.users()) {
      if (status === 'removed') continue;
      if (role === 'ceo' && !this.everLed.has(ref)) this.blame('somebody is made a CEO', `${ref} at ${pc.name}`);
      const isKnown = ref === 'human' || this.people.has(ref) || this.gone.has(ref);
      if (kind === 'human' && !isKnown) this.blame('a person is made up', `${ref} at ${pc.name}`);
    }
    for (const { key, name, user, ref } of numbers.devices()) {
      if (!key || !liveDevice(numbers, key)) continue;
      const owner = numbers.user(user)?.ref ?? '';
      const about = `${name} of ${owner} at ${pc.name}`;
      const pressed = this.devices.get(key);
      if (pressed && pressed.ref !== owner)
        this.blame('a device becomes somebody else’s', `${about}, not ${pressed.ref}`);
      if (!pressed && !this.#badPersons.has(owner)) this.blame('a stranger’s device becomes somebody’s', about);
      const row = pcs.store.get(ref);
      const isOwn = row && !row.self && mayLink(row, mesh.hooks.company) && linkRole(row) === 'ceo';
      if (isOwn && mine !== 'human' && pressed && pressed.by !== mine && this.bad.has(key))
        this.blame('another’s yes opens a member’s PC', about);
    }
  }

  /** Who has which number on each honest PC. */
  numbersNow(): Map<HonestPc, Map<string, number>> {
    const sql = 'SELECT ref, n FROM users UNION ALL SELECT id, n FROM devices WHERE n NOT NULL';
    const numbersAt = ({ services }: HonestPc) =>
      new Map(services.db.all<{ ref: string; n: number }>(sql).map(({ ref, n }) => [ref, n]));
    return new Map(this.pcs.map((pc) => [pc, numbersAt(pc)]));
  }

  /** A lie moves no number, and brings little along. On a person's own PCs a stolen one of theirs is as good as they. */
  checkNumbers(before: Map<HonestPc, Map<string, number>>): void {
    for (const [pc, now] of this.numbersNow()) {
      const person = this.personAt(pc);
      if (person !== 'human' && this.#badPersons.has(person)) continue;
      const had = before.get(pc) ?? new Map<string, number>();
      const moved = [...had].filter(([ref, n]) => now.get(ref) !== n);
      if (moved.length > 0) this.blame('a lie moves others’ numbers', `${moved} at ${pc.name}`);
      if (now.size - had.size > 20) this.blame('a lie brings many entries', `${now.size - had.size} at ${pc.name}`);
    }
  }

  /** Once all bad devices are removed and all others have met. */
  checkEnd(): void {
    const seen = this.pcs.filter(({ isOut }) => !isOut).map((pc) => ({ pc, ...this.#seenAt(pc) }));
    const [first] = seen;
    for (const { pc, live, numbers } of seen) {
      const at = `at ${pc.name}`;
      for (const key of this.#removed)
        if (live.has(key)) this.blame('a removed device is in', `${live.get(key)} ${at}`);
      for (const [key, name] of live)
        if (!this.devices.has(key)) this.blame('what a removed device brought in stays', `${name} ${at}`);
      for (const [key, { ref }] of this.devices)
        if (!live.has(key) && !this.#removed.has(key) && !this.gone.has(ref))
          this.blame('an honest device is out', `${key} of ${ref} ${at}`);
      for (const [ref, { names, role }] of this.people) {
        const user = pc.services.numbers.userOf(ref);
        const about = `${ref} ${names} ${role} is ${JSON.stringify(user)} ${at}`;
        const isSame = user?.name === first?.pc.services.numbers.userOf(ref)?.name && user?.status !== 'removed';
        if (!isSame || !names.includes(user?.name ?? '')) this.blame('an honest change did not arrive', about);
        if (user?.role !== role) this.blame('a former role is back', about);
      }
      if (numbers !== first?.numbers)
        this.blame('honest PCs number differently', `${numbers} ${at}, ${first?.numbers}`);
    }
  }

  #seenAt({ services: { numbers } }: HonestPc) {
    const live = numbers.devices().filter(({ key }) => liveDevice(numbers, key));
    const people = numbers.users().filter(({ kind, status }) => kind === 'human' && status !== 'removed');
    return {
      live: new Map(live.map(({ key, name }) => [key, name])),
      numbers: [...people, ...live]
        .map(({ n, ref }) => `${n} ${ref}`)
        .sort()
        .join(),
    };
  }
}
