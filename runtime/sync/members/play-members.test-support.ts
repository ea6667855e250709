import { type Dirent, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { OstrelError } from '../../../common/errors.ts';
import type { Notice } from '../../../common/notices.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import { sharedRecords } from '../kinds/tables/two-open-pcs.test-support.ts';
import { CompanyOfMembers, type PlayedPc } from './company-of-members.test-support.ts';
import { forgedUnit } from './forge.test-support.ts';
import { imageOf, wrongChange } from './forging-oracle.test-support.ts';
import { pageOf } from './page-of-member.test-support.ts';
import { type Hand, memberSteps, ownerSteps } from './steps-of-people.test-support.ts';

/** In JSON, the letter of a line break may stand right before it. */
const wordPattern = /word\d+x/g;
/** Nobody can say which of two changes was the later one when so little lies between. */
const closeMs = 50;

type Parts = Awaited<ReturnType<typeof CompanyOfMembers.start>>;

/**
 * One company in which people do anything, in any order, while links come and go and Bob's PC makes up records. Each text is
 * a word of its own, so that every leak has a name.
 */
export class MembersPlay {
  readonly story: string[] = [];
  fault: string | undefined;
  readonly #words = new Map<string, PlayedPc>();
  /** For nobody but the person who wrote them. */
  readonly #hidden = new Set<string>();
  /** By task, what it was called, and when. */
  readonly #titles = new Map<string, { word: string; at: number; by?: string }[]>();
  /** Whoever had one of these may not call it anything any more. */
  readonly #passedOn = new Set<string>();
  /** Bob's PC gave these a title from a time to come, which a PC that has yet to hear of it can't beat. */
  readonly #namedAhead = new Set<string>();
  /** What the page has shown each member. */
  readonly #shown: Record<string, Set<string>>;
  /** What the owner was told, at either PC. */
  readonly #told: Notice[] = [];
  /** Tasks that a member declined on their PC. */
  readonly #declined = new Set<string>();
  /** Tasks that a member did on their PC. */
  readonly #done = new Map<string, string>();
  /** Of these, the ones that somebody else has, in whose room it stands. */
  readonly #doneBefore = new Set<string>();
  /** How often each member has left by themselves. */
  readonly #leaves = new Map<string, number>();
  /** By the name of a PC of the owner's, its last backup. */
  readonly #backups = new Map<string, string>();
  readonly #random: (below: number) => number;

  private constructor(
    seed: number,
    private readonly parts: Parts,
  ) {
    this.#random = randomNumbers(seed);
    this.#shown = { [parts.ann]: new Set(), [parts.bob]: new Set() };
  }

  /** Gives the first fault, with the story that led to it. */
  static async play(seed: number, steps = 120): Promise<string | undefined> {
    const play = new MembersPlay(seed, await CompanyOfMembers.start());
    const { company, home, ann, bob } = play.parts;
    for (const id of [ann, bob]) home.services.people.save({ id, scopes: { spaces: [] } });
    await company.meet();
    company.onSaid = ({ from, to, method, what }) => play.#hear(from, to, method, what);
    for (const pc of [home, play.parts.office]) play.#hearNotices(pc);
    for (let step = 0; step < steps && !play.fault; step++) await play.#step();
    if (!play.fault) await play.#end();
    return (
      play.fault && [`Company ${seed}: ${play.fault}`, ...play.story.slice(process.env.SHOW ? -200 : -12)].join('\n')
    );
  }

  #hearNotices({ services }: PlayedPc): void {
    services.notifications.addChannel((notice) => void this.#told.push(notice));
    services.bus.on('message.created', ({ body, meta }) => {
      if (body.includes(' has done already: ')) this.#doneBefore.add(String(meta.status?.details?.taskId));
    });
  }

  async #step(): Promise<void> {
    const { company, home, office, anns, bobs } = this.parts;
    const pc = this.#pick([home, home, office, office, anns, anns, bobs]) ?? home;
    if (pc.services.workStop.isRemoved) return this.#comeBack(pc);
    const isOwners = this.#personOf(pc) === undefined;
    const steps = { ...(isOwners ? ownerSteps : memberSteps) };
    const names = Object.keys(steps);
    const name =
      this.#pick([
        ...names,
        ...names,
        'cut',
        'reach',
        'reach',
        'reach',
        'forge',
        'forge',
        'forge',
        'part',
        'part',
        'back up',
        'put back',
      ]) ?? '';
    if (isOwners) this.#look();
    try {
      const about = name in steps ? await steps[name]?.(this.#hand(pc)) : await this.#meddle(name, pc);
      if (about) this.story.push(`${pc.name}: ${name} ${about}`);
      if (about) this.#noteTitle(name, String(about), pc);
    } catch (error) {
      // The page refuses some steps, and says so.
      if (!(error instanceof OstrelError)) throw error;
    }
    company.clock.advance(1 + this.#random(2000));
    if (this.#random(3) === 0) await company.settle(400);
  }

  #noteTitle(step: string, about: string, pc: PlayedPc): void {
    const [id = '', , to] = about.split(' ');
    if (step === 'give') this.#passedOn.add(id);
    // Given to them once more, it is theirs to say so again.
    if (step === 'give' && this.#done.get(id) === to) this.#done.delete(id);
    if (step === 'decline') this.#declined.add(id);
    const personId = this.#personOf(pc);
    if (step === 'finish' && personId && !pc.services.tasks.repo.get(id)?.private) this.#done.set(id, personId);
    if (step !== 'word it') return;
    const title = {
      word: [...this.#words.keys()].at(-1) ?? '',
      at: this.parts.company.clock.now(),
      by: this.#personOf(pc),
    };
    this.#titles.set(id, [...(this.#titles.get(id) ?? []), title]);
  }

  /** Of two people who call one task something, the later is heard, whatever was linked meanwhile. */
  #olderTitle(): string | undefined {
    const { tasks } = this.parts.home.services;
    for (const [id, titles] of this.#titles) {
      if (this.#namedAhead.has(id)) continue;
      const task = tasks.get(id);
      const now = titles.find(({ word }) => word === task?.title);
      const mayName = (by?: string) => by === undefined || (by === task?.assigneeId && !this.#passedOn.has(id));
      const later = now && titles.find(({ at, by }) => at > now.at + closeMs && mayName(by));
      if (later) return `task ${id} is ${now.word}, though ${later.by ?? 'the owner'} called it ${later.word} later`;
    }
    return undefined;
  }

  async #meddle(name: string, pc: PlayedPc): Promise<string> {
    const { company, home, office } = this.parts;
    if (name === 'forge') return this.#forge(this.#pick([home, office]) ?? home);
    if (name === 'part') return this.#part();
    if (name === 'back up' || name === 'put back') return this.#restore(name, this.#pick([home, office]) ?? home);
    const other = this.#pick(company.pcs.filter((it) => it !== pc)) ?? home;
    if (name === 'cut') pc.cut(other);
    else pc.reach(other);
    return other.name;
  }

  /** Somebody leaves, or is removed. */
  async #part(): Promise<string> {
    const { company, home, office, anns, bobs } = this.parts;
    const [pc = anns, at = home] = [this.#pick([anns, bobs]), this.#pick([home, office])];
    const personId = this.#personOf(pc) ?? '';
    if (pc.services.workStop.isRemoved || at.services.people.get(personId)?.status === 'revoked') return 'nobody';
    const isRemoved = this.#random(2) === 0;
    if (!isRemoved) this.#leaves.set(personId, (this.#leaves.get(personId) ?? 0) + 1);
    // Whoever leaves hands over first what can be handed over.
    if (!isRemoved) await pc.services.sync.links.flush();
    // What their PC could tell nobody any more is lost, and the owner is told that their work is back.
    const { tasks } = at.services;
    for (const id of this.#declined) if (tasks.get(id)?.assigneeId === personId) this.#declined.delete(id);
    for (const [id, by] of this.#done) if (by === personId) this.#done.delete(id);
    for (const [id, titles] of this.#titles) {
      const isTold = ({ by, word }: { by?: string; word: string }) => by !== personId || tasks.get(id)?.title === word;
      this.#titles.set(id, titles.filter(isTold));
    }
    await company.part(pc, at, personId, isRemoved);
    return `${pc.name} ${isRemoved ? 'removed' : 'leaves'} at ${at.name}`;
  }

  /** What the whole company was when one of the owner's PCs made its backup, it is again. */
  async #restore(name: 'back up' | 'put back', pc: PlayedPc): Promise<string> {
    const { company } = this.parts;
    const backup = this.#backups.get(pc.name);
    if (name === 'back up') this.#backups.set(pc.name, company.backUp(pc));
    if (name === 'back up' || !backup) return pc.name;
    // Nobody is as quick as those who tell each other that somebody has left.
    await company.settle(7000);
    const owners = [this.parts.home, this.parts.office];
    // A task that the owner had removed begins once more as the backup has it.
    for (const id of this.#done.keys())
      if (!owners.some(({ services }) => services.tasks.repo.get(id))) this.#done.delete(id);
    const back = await company.putBack(pc, backup);
    this.parts[pc.name === 'home' ? 'home' : 'office'] = back;
    this.#hearNotices(back);
    // Older names stand over those from since then, as the owner wanted.
    this.#titles.clear();
    this.#forgetLostNews();
    return `${pc.name} as it was`;
  }

  /** What no PC of the owner's shows any more has to be told once more. */
  #forgetLostNews(): void {
    const { home, office } = this.parts;
    const sql = "SELECT 1 FROM messages WHERE task_id = ? AND body LIKE '% has done already: %'";
    for (const id of this.#doneBefore)
      if (![home, office].some(({ services }) => services.db.get(sql, [id]))) this.#doneBefore.delete(id);
  }

  /** Where the owner has heard that they are gone. */
  async #comeBack(pc: PlayedPc): Promise<void> {
    const { company, home, office, anns } = this.parts;
    const personId = this.#personOf(pc) ?? '';
    const isHeard = [home, office].every(({ services }) => services.people.get(personId)?.status === 'revoked');
    if (!isHeard || this.#random(3) > 0) return;
    // A CEO's PC would come back as one of the company's.
    for (const { services } of [home, office]) services.people.save({ id: personId, role: 'member' });
    // Its signed removal, which isn't played here, has reached both, but for one that has yet to hear of the device itself.
    for (const { services } of [home, office]) {
      const device = services.numbers.deviceByRef(pc.id);
      if (device && device.removedAt === undefined) services.devices.revoke(pc.id);
    }
    const back = await company.takeBack(pc, this.#pick([home, office]) ?? home, personId);
    this.parts[pc === anns ? 'anns' : 'bobs'] = back;
    this.story.push(`${pc.name}: comes back`);
  }

  /** Whoever gave work learns its end, and nobody holds what isn't theirs. */
  #wrongHolder(): string | undefined {
    const { home, anns, bobs } = this.parts;
    const { tasks, people } = home.services;
    for (const id of this.#declined) {
      const task = tasks.get(id);
      if (!task || this.#passedOn.has(id) || isClosedStatus(task.status)) continue;
      if (!this.#told.some(({ taskId }) => taskId === id)) return `nobody was told that ${id} was declined`;
    }
    for (const [id, by] of this.#done) {
      const task = tasks.get(id);
      if (task && !isClosedStatus(task.status) && !this.#doneBefore.has(id))
        return `nobody heard that ${by} has done ${id}`;
    }
    for (const [personId, times] of this.#leaves) {
      const told = this.#told.filter(({ tag }) => tag === `left:${personId}`).length;
      if (told !== times) return `${personId} left ${times} times, and the owner was told ${told} times`;
    }
    const open = { status: ['open', 'waiting'], includeSteps: true, limit: 1000 } as const;
    for (const { id, assigneeId = '' } of tasks.list({ ...open, status: [...open.status] }))
      if (people.get(assigneeId)?.status === 'revoked') return `${assigneeId} is gone, and still has ${id}`;
    for (const pc of [anns, bobs]) {
      if (pc.services.workStop.isRemoved) continue;
      const own = pc.services.tasks.list({ ...open, status: [...open.status], assigneeKind: 'human' });
      const wrong = own.find(({ id, assigneeId, ofCompany }) => {
        return ofCompany && !assigneeId && tasks.get(id)?.assigneeId !== this.#personOf(pc);
      });
      if (wrong) return `${pc.name} still has ${wrong.id}`;
    }
    return undefined;
  }

  /** Whatever Bob's PC sends changes here only what Bob could change on the page. */
  async #forge(to: PlayedPc): Promise<string> {
    const { company, bobs, bob } = this.parts;
    await company.settle(400);
    const [trick, unit] = forgedUnit(this.#hand(bobs), company.clock.now());
    const peer = to.services.sync.records.peer(bobs.id);
    if (!peer) return 'in vain';
    to.services.sync.records.settle();
    const before = imageOf(to.services);
    if (unit.k === 'tasks') this.#done.delete(unit.id);
    if (unit.k === 'tasks' && unit.at > company.clock.now()) this.#namedAhead.add(unit.id);
    await to.services.sync.records.apply(structuredClone({ units: [unit], seen: { '1.1': 9e12 } }), peer);
    const wrong = wrongChange(to.services, before, { personId: bob, deviceId: bobs.id });
    if (wrong) this.#blame(`with ${trick} Bob ${wrong}`);
    return `${trick} to ${to.name}: ${unit.k}/${unit.id} ${unit.v}`;
  }

  async #end(): Promise<void> {
    const { company, home, office, anns, ann } = this.parts;
    for (let round = 0; round < 3; round++) await company.meet();
    // Whoever leaves may tell a PC that gives another one a moment.
    await company.settle(7000);
    for (const { services } of [home, office]) services.ownership.pass();
    await company.settle();
    if (this.fault) return;
    const [ours, theirs] = [await sharedRecords(home.services), await sharedRecords(office.services)];
    for (const key of new Set([...Object.keys(ours), ...Object.keys(theirs)])) {
      // Each PC numbers the lines by itself, so a mark may stand at another one.
      if (key.startsWith('reads/')) continue;
      const [a, b] = [ours, theirs].map((all) => JSON.stringify(all[key]));
      if (a === b) continue;
      const [kind = '', id = ''] = key.split(/\/(.*)/s);
      const versions = [home, office].map(({ services }) => JSON.stringify(services.sync.records.units.get(kind, id)));
      return this.#blame(`the owner's PCs differ in ${key}: ${versions.join(' and ')}, ${a} and ${b}`);
    }
    const wrong = this.#olderTitle() ?? this.#wrongHolder();
    if (wrong) return this.#blame(wrong);
    this.#look();
    if (anns.services.workStop.isRemoved) return;
    if (home.services.people.get(ann)?.status === 'revoked') return this.#blame('Ann is gone, though her PC is in');
    // What a task said earlier stays with the company, and so does the title that its chat had then.
    // A quest shows its steps even to somebody who has left its room; those that they read are listed by themselves too.
    const isKept = (key: string) => ['changes', 'origin', 'steps'].includes(key);
    const shown = (key: string, value: unknown) => (isKept(key) ? undefined : value);
    const page = JSON.stringify(JSON.parse(pageOf(home.services, ann)), shown);
    const here = wordsIn(dumpOf(anns));
    const missing = [...wordsIn(page)].find((word) => !here.has(word));
    if (missing) return this.#blame(`Ann's PC lacks ${missing}: ${around(page, missing)}`);
    const closed = [...wordsInFolder(anns.services.paths.data)].find(
      (word) => this.#words.has(word) && this.#words.get(word)?.name !== anns.name && !this.#shown[ann]?.has(word),
    );
    if (closed) this.#blame(`${closed} lies in the data folder of Ann's PC`);
  }

  /** Nothing leaves a PC but what its page shows, or has shown, to whom it goes. */
  #hear(from: PlayedPc, to: PlayedPc, method: string, what: unknown): void {
    const reader = this.#personOf(to);
    if (reader === this.#personOf(from)) return;
    for (const word of wordsIn(JSON.stringify(what ?? null))) {
      const writer = this.#words.get(word);
      if (!writer || this.#personOf(writer) === reader) continue;
      const isClosed = reader === undefined ? this.#hidden.has(word) : !this.#hasSeen(from, reader, word);
      if (isClosed) this.#blame(`${from.name} told ${to.name} ${word} by ${method}: ${around(what, word)}`);
    }
  }

  #hasSeen(pc: PlayedPc, personId: string, word: string): boolean {
    const shown = this.#shown[personId] ?? new Set();
    if (!shown.has(word)) for (const seen of wordsIn(pageOf(pc.services, personId))) shown.add(seen);
    return shown.has(word);
  }

  /** Takes down what the page shows before something on it changes. */
  #look(): void {
    for (const { services } of [this.parts.home, this.parts.office])
      for (const [personId, shown] of Object.entries(this.#shown))
        for (const word of wordsIn(pageOf(services, personId))) shown.add(word);
  }

  #blame(fault: string): void {
    this.fault ??= fault;
  }

  #pick<Item>(items: readonly Item[]): Item | undefined {
    return items[this.#random(items.length)];
  }

  /** Nothing for the owner's. */
  #personOf(pc: PlayedPc): string | undefined {
    const { anns, bobs, ann, bob } = this.parts;
    // Whoever came back sits at the same PC, which has started anew.
    return pc.name === anns.name ? ann : pc.name === bobs.name ? bob : undefined;
  }

  #hand(pc: PlayedPc): Hand {
    const { ann, bob, anns, bobs } = this.parts;
    const { services } = pc;
    return {
      services,
      members: [ann, bob],
      devices: [undefined, anns.id, bobs.id],
      word: (isHidden = false) => {
        // A shorter one stands in a data file by chance.
        const word = `word${this.#words.size + 100_001}x`;
        this.#words.set(word, pc);
        if (isHidden) this.#hidden.add(word);
        return word;
      },
      chance: (of) => this.#random(of) === 0,
      pick: (items) => this.#pick(items),
      find: (sql, ...params) => this.#pick(services.db.all(sql, params)),
    };
  }
}

function wordsIn(text: string): Set<string> {
  return new Set(text.match(wordPattern));
}

function around(what: unknown, word: string): string {
  const text = typeof what === 'string' ? what : JSON.stringify(what);
  const at = text.indexOf(word);
  return text.slice(Math.max(0, at - 200), at + 100);
}

function dumpOf({ services: { db } }: PlayedPc): string {
  const tables = ['conversations', 'messages', 'tasks', 'agents'];
  return JSON.stringify(tables.map((table) => db.all(`SELECT * FROM ${table}`)));
}

function wordsInFolder(folder: string): Set<string> {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry: Dirent) => entry.isFile());
  return new Set(files.flatMap((entry) => [...wordsIn(readFileSync(join(entry.parentPath, entry.name), 'latin1'))]));
}
