import type { NumbersLists } from '../../../../common/records/numbers.ts';
import { randomNumbers } from '../../../../tests/support/random-numbers.ts';
import { ensureUserNumber } from '../../../numbers/ensure-user-number.ts';
import { newRecordId } from '../../../numbers/new-record-id.ts';
import { removeDevices } from '../remove-devices.ts';
import { Company, type Whose } from './company.test-support.ts';
import { HonestPc } from './honest-pc.test-support.ts';
import { KeyHolder } from './key-holder.test-support.ts';
import {
  Dice,
  forgedLists,
  forgedRows,
  forgedState,
  forgedStaying,
  forgedUnits,
  type Liar,
} from './lies.test-support.ts';
import { Truth } from './truth.test-support.ts';

export type Step = [act: string, seed: number];

export interface Script {
  seed: number;
  steps: Step[];
}

/** How often each happens. */
const honest = {
  meet: 8,
  'add a device': 3,
  'add for another': 1,
  remove: 2,
  role: 2,
  rename: 2,
  hire: 3,
  'let go': 1,
  invite: 1,
  claim: 1,
};
const hostile = {
  steal: 2,
  pose: 1,
  'tell lists': 8,
  'answer lists': 5,
  'tell units': 4,
  'tell state': 3,
  'send a thief': 3,
  'answer state': 2,
};

export function randomScript(seed: number): Script {
  const dice = diceOf(seed * 7919);
  const acts = Object.entries({ ...honest, ...hostile }).flatMap(([act, times]) => Array<string>(times).fill(act));
  return { seed, steps: Array.from({ length: 15 + dice.upTo(40) }, () => [dice.pick(acts), dice.upTo(1e9)]) };
}

function diceOf(seed: number): Dice {
  const below = randomNumbers(seed);
  for (let throws = 0; throws < 3; throws++) below(2);
  return new Dice(below);
}

/** What went wrong, and the story of it. `until`: that fault is enough. */
export async function play({ seed, steps }: Script, folder: string, until = '') {
  const world = new Play(folder);
  const { faults } = world.truth;
  try {
    await world.begin(seed % 3 === 0);
    for (const step of steps) if (!faults.has(until)) await world.step(step);
    if (!faults.has(until)) await world.end();
  } catch (error) {
    world.truth.blame(`threw: ${(error as Error).message.slice(0, 80)}`, (error as Error).stack);
  } finally {
    world.company.stop();
  }
  return { faults, story: world.story };
}

class Play {
  readonly company: Company;
  readonly truth: Truth;
  readonly story: string[] = [];
  /** Devices whose program does as it likes. */
  readonly #liars: KeyHolder[] = [];
  /** Accepted and well-behaved, but nothing more than a key. */
  readonly #quiet: KeyHolder[] = [];
  readonly #heard: NumbersLists[] = [];
  #made = 0;
  #home!: HonestPc;
  /** She stays a member: that is what she is here for. */
  #ann = '';

  constructor(folder: string) {
    this.company = new Company(folder);
    this.truth = new Truth(this.company.pcs);
  }

  /** The owner has two PCs, Ann one or two. Bob's does as it likes. */
  async begin(hasLaptop: boolean): Promise<void> {
    const { company, truth } = this;
    const home = await company.add('Home');
    this.#home = home;
    truth.devices.set(home.self.key, { ref: 'human', by: 'human' });
    await this.#join(await company.add('Office'), home, { person: 'human' });
    const anns = await company.add('Anns');
    this.#ann = await this.#join(anns, home, { newName: 'Ann' });
    if (hasLaptop) await this.#join(await company.add('Annlap'), anns, { person: this.#ann });
    const bobs = new KeyHolder('Bobs');
    await this.#join(bobs, home, { newName: 'Bob' });
    this.#turnBad(bobs);
    await company.meetAll(1);
  }

  async step([act, seed]: Step): Promise<void> {
    const { company, truth } = this;
    company.time += 1000;
    const dice = diceOf(seed);
    const before = truth.numbersNow();
    const told = act in honest ? await this.#press(act, dice) : await this.#lie(act, dice);
    if (told === undefined) return;
    this.story.push(`${act}: ${told}`);
    if (act in hostile) truth.checkNumbers(before);
    truth.check();
  }

  /** The owner takes out every device that turned out bad, and all that are left meet. */
  async end(): Promise<void> {
    const { company, truth } = this;
    const { store } = this.#home.services.pcs;
    this.story.push('--- the bad devices are removed, and all meet');
    await company.meetAll(1);
    for (const { id, key } of this.#liars) {
      if (store.get(id)?.revokedAt === undefined && store.get(id)) await this.#remove(this.#home, id);
      truth.removed(key);
    }
    const faults = await company.meetAll(3);
    if (faults.length > 0) truth.blame('honest PCs no longer agree', faults.join('; '));
    truth.check();
    truth.checkEnd();
  }

  async #join(device: HonestPc | KeyHolder, at: HonestPc, whose: Whose): Promise<string> {
    const ref = await this.company.join(device, at, whose);
    const { key } = device instanceof HonestPc ? device.self : device;
    this.truth.devices.set(key, { ref, by: this.truth.personAt(at) });
    if (whose.newName) this.truth.people.set(ref, { names: [whose.newName], role: 'member' });
    return ref;
  }

  #turnBad(device: KeyHolder): void {
    this.#liars.push(device);
    this.truth.bad.add(device.key);
  }

  /** Accepted, and from now on well-behaved. */
  #device(kind: 'pc' | 'phone' = 'pc'): KeyHolder {
    const made = new KeyHolder(`D${++this.#made}`, kind);
    this.#quiet.push(made);
    return made;
  }

  /** Nobody presses at a PC that was removed. */
  #pc(dice: Dice, isMeant: (pc: HonestPc) => boolean = () => true): HonestPc {
    return dice.pick(this.company.pcs.filter((pc) => !pc.isOut && isMeant(pc)));
  }

  async #press(act: string, dice: Dice): Promise<string | undefined> {
    const { company, truth } = this;
    const at = this.#pc(dice, (pc) => truth.personAt(pc) === 'human');
    const { people, pcs } = at.services;
    const members = [...truth.people.keys()].filter((ref) => people.repo.get(ref)?.status === 'active');
    const who = dice.pick(members);
    if (act === 'meet') {
      const [a, b] = [this.#pc(dice), this.#pc(dice)];
      return a === b ? undefined : `${a.name} and ${b.name} ${(await company.meet(a, b)) ?? ''}`;
    }
    if (act === 'add a device') {
      const pc = this.#pc(dice);
      const made = this.#device(dice.pick(['pc', 'phone']));
      const person = truth.personAt(pc);
      await this.#join(made, pc, { person });
      return `${made.name}, a ${made.kind} of ${person}, at ${pc.name}`;
    }
    if (act === 'invite') {
      const made = this.#device('phone');
      return `${await this.#join(made, at, { newName: `P${this.#made}` })} with ${made.name} at ${at.name}`;
    }
    if (act === 'remove') {
      const isHonest = (id: string) => company.pcs.some(({ self }) => self.id === id);
      const found = dice.pick(pcs.store.list().filter(({ self, id }) => !self && !isHonest(id)));
      return found && this.#remove(at, found.id);
    }
    if (act === 'hire') {
      const pc = this.#pc(dice);
      return `${hire(pc, `A${++this.#made}`)} at ${pc.name}`;
    }
    if (act === 'claim') {
      // She knows which devices are hers.
      const pc = this.#pc(dice, (each) => truth.personAt(each) === this.#ann);
      const { numbers } = pc.services;
      const hers = numbers.devices().filter(({ key }) => truth.devices.get(key)?.ref === this.#ann);
      const found = dice.pick(hers.filter(({ key }) => !truth.bad.has(key)));
      if (!found) return undefined;
      numbers.claim(found.n);
      truth.devices.set(found.key, { ref: this.#ann, by: this.#ann });
      return `${found.name} at ${pc.name}`;
    }
    if (!who) return undefined;
    if (act === 'add for another') {
      const made = this.#device();
      await this.#join(made, at, { person: who });
      return `${made.name} of ${who} at ${at.name}`;
    }
    if (act === 'rename') {
      const name = `N${++this.#made}`;
      people.save({ id: who, name });
      truth.people.get(who)?.names.push(name);
      return `${who} ${name} at ${at.name}`;
    }
    if (who === this.#ann) return undefined;
    if (act === 'let go') {
      people.revoke(who);
      truth.people.delete(who);
      truth.gone.add(who);
      return `${who} at ${at.name}`;
    }
    const role = dice.pick(['ceo', 'member'] as const);
    const isLiars = this.#liars.some(({ key }) => truth.devices.get(key)?.ref === who);
    if (isLiars || people.repo.get(who)?.role === role) return undefined;
    people.save({ id: who, role });
    Object.assign(truth.people.get(who) ?? {}, { role });
    truth.everLed.add(who);
    return `${who} ${role} at ${at.name}`;
  }

  /** Of what came in with it, the person keeps what somebody had pressed yes to. */
  async #remove(at: HonestPc, id: string): Promise<string> {
    const { truth } = this;
    const { store } = at.services.pcs;
    const unknown = store.list().filter(({ publicKey = '' }) => !truth.devices.has(publicKey));
    truth.removed(store.get(id)?.publicKey ?? '');
    const also = unknown.map((row) => row.id);
    await removeDevices(at.services, at.island, [id], also);
    return `${id} at ${at.name}`;
  }

  async #lie(act: string, dice: Dice): Promise<string | undefined> {
    const { company, truth } = this;
    if (act === 'steal') {
      const device = dice.pick(this.#quiet.filter((each) => !this.#liars.includes(each)));
      if (!device || (device.kind === 'pc' && truth.devices.get(device.key)?.ref === 'human')) return undefined;
      this.#turnBad(device);
      return `${device.name}, a ${device.kind} of ${truth.devices.get(device.key)?.ref}`;
    }
    const to = this.#pc(dice);
    if (act === 'pose') {
      const at = this.#pc(dice, (pc) => truth.personAt(pc) === 'human');
      const posing = new KeyHolder(`Pose${++this.#made}`);
      this.#turnBad(posing);
      await this.#join(posing, at, { person: this.#ann });
      return `${posing.name} as Ann's at ${at.name}`;
    }
    const itself = dice.pick(this.#liars);
    const thief = new KeyHolder(`Thief${++this.#made}`);
    const liar: Liar = { itself, thief, to, dice, now: company.time, heard: this.#heard, fellows: this.#liars };
    if (dice.one(3)) this.#heard.push(structuredClone(to.services.numbers.lists()));
    const about = `${itself.name} to ${to.name}`;
    if (act === 'send a thief') {
      for (const fellow of this.#liars) truth.liedBy(fellow);
      const isIn = await company.admits(to, thief, forgedRows(liar));
      if (isIn) this.#turnBad(thief);
      return `${thief.name} to ${to.name}, ${isIn ? 'admitted' : 'refused'}`;
    }
    const isIn = itself.kind === 'phone' || (await company.admits(to, itself));
    if (!isIn) return `${about}, refused`;
    if (act === 'answer lists') return this.#answerLists(liar, about);
    if (itself.kind === 'phone') return undefined;
    truth.liedBy(itself);
    const tell = (method: string, params: unknown) => failureOf(company.receive(to, itself, method, params));
    if (act === 'tell lists') return `${about}${await tell('sync.lists', forgedLists(liar))}`;
    if (act === 'answer state') return `${about}${to.island.heardStaying(forgedStaying(liar), itself.key) || ''}`;
    if (act === 'tell state') return `${about}${await tell('company.state', forgedState(liar))}`;
    await tell('sync.lists', { users: [], devices: [] });
    return `${about}${await tell('sync.units', { units: forgedUnits(liar) })}`;
  }

  /** The PC asks for the lists, also those of a phone. */
  async #answerLists(liar: Liar, about: string): Promise<string> {
    const { itself, to, dice } = liar;
    const { sync, devices: mesh, numbers } = to.services;
    const peer = sync.records.peer(itself.id);
    if (!peer || mesh.hooks.company?.isRemoved(itself.key)) return `${about}, not linked`;
    this.truth.liedBy(itself);
    const me = dice.one(5) ? { me: dice.pick([{ user: 1, device: 1 }, numbers.self()]) } : {};
    const answer = { ...forgedLists(liar), ...me };
    return `${about}${await failureOf(sync.links.numbers.ask(peer, async () => answer))}`;
  }
}

async function failureOf(step: Promise<unknown>): Promise<string> {
  return step.then(
    () => '',
    (error: Error) => ` – ${error.message}`,
  );
}

function hire({ services: { db, clock } }: HonestPc, name: string): string {
  const [now, id] = [clock.now(), newRecordId(db, 'ag', clock.now(), 'human')];
  const columns = 'id, name, avatar, created_by, created_at, updated_at';
  db.run(`INSERT INTO agents (${columns}) VALUES (?, ?, '{}', 'human', ?, ?)`, [id, name, now, now]);
  ensureUserNumber(db, id, 'ai', now);
  return id;
}
