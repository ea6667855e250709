import { orderedPair } from '../../../common/chats/direct-pair.ts';
import { humanId } from '../../../common/ids.ts';
import type { NumbersLists } from '../../../common/records/numbers.ts';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { numberedPc, testDevice } from '../../../tests/support/numbered-pc.ts';
import { directChatOf } from '../../org/chats/stores/direct-chat-queries.ts';
import { Database } from '../../storage/database.ts';
import { ensureUserNumber } from '../ensure-user-number.ts';
import { newRecordId } from '../new-record-id.ts';

const cut = new Error('The link was cut.');
const annId = 'per_ann';

/**
 * Lets a few PCs of one company number alone, find each other in any order and lose calls on the way. They must end
 * with the same numbers and every record once. In some companies a part of the PCs belongs to Ann, a colleague.
 */
export async function playRandomCompany(seed: number): Promise<void> {
  const company = new RandomCompany(seed);
  try {
    for (let steps = 10 + company.below(40); steps > 0; steps--) await company.step();
    await company.linkUpAll();
    company.check();
  } catch (error) {
    throw new Error(`Company ${seed}: ${(error as Error).message}\n${company.story.join('\n')}`, { cause: error });
  } finally {
    for (const { db } of company.pcs) db.close();
  }
}

class RandomCompany {
  readonly pcs: Pc[];
  readonly story: string[] = [];
  readonly #agents: string[] = [];
  /** The agent's name by the task's. */
  readonly #tasks = new Map<string, string>();
  /** What two agents have said to each other, as the title of their one-to-one chat, by the PC and their names. */
  readonly #talks = new Map<string, string>();
  readonly #post: { arrive(): void; lose(): void }[] = [];
  readonly #asking = new Set<string>();
  #phones = 0;
  #fault: Error | undefined;
  #dice: number;

  constructor(seed: number) {
    this.#dice = ((seed * 7919) % 2_147_483_646) + 1;
    for (let throws = 0; throws < 5; throws++) this.below(2);
    const count = 2 + this.below(3);
    const firstOfAnn = this.#pick([count, 1 + this.below(count - 1)]);
    this.pcs = Array.from({ length: count }, (_, at) => makePc(`pc${at}`, this.below(6), at >= firstOfAnn));
  }

  below(limit: number): number {
    this.#dice = (this.#dice * 48_271) % 2_147_483_647;
    return Math.floor((this.#dice / 2_147_483_647) * limit);
  }

  async step(): Promise<void> {
    const pc = this.#pick(this.pcs);
    const other = this.#pick(this.pcs.filter((each) => each !== pc));
    const ask = () => this.#ask(pc, other);
    const deliver = () => this.#deliver(this.below(8) === 0);
    const hire = () => this.#hire(pc);
    const work = [
      hire,
      hire,
      () => this.#giveTask(pc),
      () => this.#talk(pc),
      () => this.#pairPhone(pc),
      () => this.#removePhone(pc),
    ];
    this.#pick([...work, ask, ask, deliver, deliver, deliver])();
    await settled();
  }

  /** Until nothing changes any more. */
  async linkUpAll(): Promise<void> {
    this.story.push('--- all link up');
    for (let round = 0, before = ''; ; round++) {
      for (const pc of this.pcs) {
        for (const other of this.pcs) {
          if (other !== pc) this.#ask(pc, other);
          for (await settled(); this.#post.length > 0; await settled()) this.#deliver();
        }
      }
      if (this.#fault) throw this.#fault;
      const rosters = this.pcs.map(roster);
      const now = rosters.join('\n');
      if (new Set(rosters).size === 1 && now === before) return;
      if (round === 5) throw new Error(`They do not agree.\n${now}`);
      before = now;
    }
  }

  check(): void {
    for (const pc of this.pcs) {
      const { db, numbers } = pc;
      const agents = rowsOf(db, 'agents');
      for (const a of agents) for (const b of agents) if (a !== b) this.#talkOf(pc, a, b);
      const users = numbers.users();
      const names = users.filter(({ kind }) => kind === 'ai').map(({ name }) => name);
      if (names.sort().join() !== this.#agents.sort().join()) throw new Error(`Agents lost or doubled: ${names}`);
      for (const { id, name } of rowsOf(db, 'agents')) {
        if (users.find(({ ref }) => ref === id)?.name !== name) throw new Error(`${name} is ${id} among the agents.`);
      }
      for (const { id, name, who } of rowsOf(db, 'tasks')) {
        const agent = users.find(({ ref }) => ref === who);
        if (agent?.name !== this.#tasks.get(name) || !id.startsWith(`${agent?.n}.`))
          throw new Error(`${name} is ${id} for ${who}.`);
      }
    }
  }

  #hire(pc: Pc): void {
    const name = `Agent${this.#agents.length}`;
    const creator = this.#pick([humanId, humanId, ...rowsOf(pc.db, 'agents').map(({ id }) => id)]);
    this.#agents.push(name);
    this.story.push(`${pc.name}: ${creator} hires ${name} = ${pc.hire(name, this.below(12), creator)}`);
  }

  #giveTask(pc: Pc): void {
    const agents = rowsOf(pc.db, 'agents');
    if (agents.length === 0) return;
    const agent = this.#pick(agents);
    const [title, id] = [`Task${this.#tasks.size}`, newRecordId(pc.db, 'task', 0, agent.id)];
    insertRows(pc.db, 'tasks', { id, title, assignee_id: agent.id });
    this.#tasks.set(title, agent.name);
    this.story.push(`${pc.name}: ${title} = ${id} for ${agent.name}`);
  }

  #talk(pc: Pc): void {
    const agents = rowsOf(pc.db, 'agents');
    const [a, b] = [this.#pick(agents), this.#pick(agents)];
    if (!a || !b || a === b || this.#talkOf(pc, a, b)) return;
    const title = `Talk${this.#talks.size}`;
    const id = newRecordId(pc.db, 'ch', 0, a.id);
    insertRows(pc.db, 'conversations', {
      id,
      title,
      settings: { direct: true, directPair: orderedPair(a.id, b.id) },
    });
    insertRows(pc.db, 'members', { conversation_id: id, member_id: a.id }, { conversation_id: id, member_id: b.id });
    this.#talks.set(talkKey(pc, a, b), title);
    this.story.push(`${pc.name}: ${a.name} and ${b.name} talk in ${title} = ${id}`);
  }

  /** Two agents who have a one-to-one chat must find it again, or they begin a second one. */
  #talkOf(pc: Pc, a: Named, b: Named): string | undefined {
    const [title, found] = [this.#talks.get(talkKey(pc, a, b)), directChatOf(pc.db, a.id, b.id)?.title];
    if (title !== found) throw new Error(`${a.name} and ${b.name} find ${found} on ${pc.name}, not ${title}.`);
    return found;
  }

  /** Perhaps one that another PC has too, or that was removed before. */
  #pairPhone({ name, devices }: Pc): void {
    const phone = `phone${this.below(3)}`;
    if (devices.list({ kinds: ['phone'], whose: 'everybody' }).some((paired) => paired.name === phone)) return;
    const id = `${phone}-${this.#phones++}`;
    const { n } = devices.upsert(testDevice(phone, { id, kind: 'phone', pairedAt: this.below(12) }));
    this.story.push(`${name}: ${id} = ${n}`);
  }

  #removePhone({ name, devices }: Pc): void {
    const phone = devices.list({ kinds: ['phone'], whose: 'everybody' })[0];
    if (!phone) return;
    devices.patch(phone.id, { revokedAt: 20 });
    this.story.push(`${name}: ${phone.id} goes`);
  }

  /** One call at a time in each direction, as on a real link. */
  #ask(pc: Pc, other: Pc): void {
    const link = `${pc.name} asks ${other.name}`;
    if (this.#asking.has(link)) return;
    this.#asking.add(link);
    this.story.push(link);
    know(pc, other, this.below(12));
    know(other, pc, this.below(12));

    let merged = '';
    const call = (ours: NumbersLists) =>
      new Promise<NumbersLists>((resolve, reject) => {
        const lose = () => reject(cut);
        const answer = async () => {
          try {
            const theirs = structuredClone(await this.#answer(other, pc, structuredClone(ours)));
            merged = roster(other);
            this.#post.push({ arrive: () => resolve(theirs), lose });
          } catch (error) {
            reject(error);
          }
        };
        this.#post.push({ arrive: answer, lose });
      });
    pc.numbers
      .exchange(call)
      .then(() => {
        this.story.push(`${pc.name} agrees with ${other.name}: ${roster(pc)}`);
        if (roster(pc) !== merged) throw new Error(`${other.name} had merged to other numbers: ${merged}`);
        if (roster(pc) === roster(other)) shareRecords(pc, other);
      })
      .catch((error: Error) => {
        this.story.push(`${link}: ${error.message}`);
        if (error !== cut && !error.message.includes('has yet to be placed')) this.#fault ??= error;
      })
      .finally(() => this.#asking.delete(link));
  }

  /** A PC of Ann's that sends a numbering in which she is "human" is given its place in the company instead. */
  async #answer(pc: Pc, caller: Pc, theirs: NumbersLists): Promise<NumbersLists> {
    const owner = theirs.devices.find(({ name }) => name === caller.name)?.user;
    const outside = caller.isAnns && theirs.users.find(({ n }) => n === owner)?.ref === humanId;
    if (!outside || isOutside(pc)) {
      const { ours } = await pc.numbers.answer(theirs);
      this.story.push(`${pc.name} answers ${caller.name}: ${roster(pc)}`);
      return ours;
    }
    const place = pc.numbers.deviceByRef(caller.name);
    if (place && isOutside(caller)) {
      await caller.numbers.join(structuredClone(pc.numbers.lists()), { user: place.user, device: place.n });
      this.story.push(`${pc.name} places ${caller.name}: ${roster(caller)}`);
    }
    return pc.numbers.lists();
  }

  #deliver(lost = false): void {
    const [letter] = this.#post.splice(this.below(this.#post.length), 1);
    if (lost) letter?.lose();
    else letter?.arrive();
  }

  #pick<T>(list: readonly T[]): T {
    return list[this.below(list.length)] as T;
  }
}

type Pc = ReturnType<typeof makePc>;

interface Named {
  id: string;
  name: string;
}

const talkKey = (pc: Pc, a: Named, b: Named) => [pc.name, ...[a.name, b.name].sort()].join();

/** Those that a merge needs: it goes through every table there is. */
const tables =
  'agents conversations devices engine_sessions kv members people run_items stamp_counters sync_marks tasks users wakes'.split(
    ' ',
  );
let schema = '';

function makePc(name: string, since: number, isAnns: boolean) {
  schema ||= databaseAt()
    .all<{ sql: string; tbl_name: string }>('SELECT sql, tbl_name FROM sqlite_master WHERE sql NOT NULL')
    .flatMap(({ sql, tbl_name }) => (tables.includes(tbl_name) ? sql : []))
    .join(';');
  const db = new Database(':memory:');
  db.exec(`PRAGMA foreign_keys = OFF; ${schema}`);
  return { ...numberedPc(name, since, db), name, isAnns };
}

/** Whether "human" is still Ann there. */
const isOutside = ({ isAnns, db, numbers }: Pc) =>
  isAnns && db.get('SELECT ref FROM users WHERE n = ?', [numbers.self()?.user ?? null])?.ref === humanId;

/** The record of a linked PC, as pairing leaves it. */
function know(pc: Pc, { name, isAnns }: Pc, pairedAt: number): void {
  if (pc.devices.get(name)) return;
  if (isAnns && !isOutside(pc)) {
    if (!pc.db.get('SELECT 1 FROM people')) insertRows(pc.db, 'people', { id: annId, name: 'Ann' });
    ensureUserNumber(pc.db, annId, 'human', 7);
    pc.devices.upsert(testDevice(name, { personId: annId, pairedAt }));
  } else if (isAnns || !isOutside(pc)) pc.devices.upsert(testDevice(name, { pairedAt, user: 1 }));
  else pc.devices.upsert(testDevice(name, { pairedAt, joinedAs: 'employee' }));
}

const settled = () => new Promise((resolve) => setImmediate(resolve));

function roster({ numbers }: Pc): string {
  const { users, devices } = numbers.lists();
  const people = users.map(({ n, ref, kind, name }) => (kind === 'ai' ? `${n} ${ref} ${name}` : `${n} ${ref}`));
  return [...people, ...devices.map(({ n, name }) => `${n} ${name}`)].join(', ');
}

const columns = { agents: ['name', 'created_by'], tasks: ['title', 'assignee_id'] } as const;

function rowsOf(db: Database, table: keyof typeof columns): { id: string; name: string; who: string }[] {
  const [name, who] = columns[table];
  return db.all(`SELECT id, ${name} AS name, ${who} AS who FROM ${table}`);
}

/** PCs with the same numbers give each other their records. */
function shareRecords(...pair: [Pc, Pc]): void {
  for (const table of ['agents', 'tasks'] as const) {
    const [name, who] = columns[table];
    for (const [from, to] of [pair, pair.toReversed()] as [Pc, Pc][]) {
      const known = rowsOf(to.db, table);
      for (const row of rowsOf(from.db, table)) {
        const there = known.find((each) => each.id === row.id || each.name === row.name);
        if (!there) insertRows(to.db, table, { id: row.id, [name]: row.name, [who]: row.who });
        else if (there.id !== row.id || there.name !== row.name)
          throw new Error(`${from.name} has ${row.name} = ${row.id}, ${to.name} has ${there.name} = ${there.id}.`);
      }
    }
  }
}
