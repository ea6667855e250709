import type { Row } from '../../../common/columns.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { checkAgreement } from './agreement.test-support.ts';
import type { Fate } from './played-link.test-support.ts';
import { PlayedNetwork } from './played-network.test-support.ts';
import { type DataFile, PlayedPc } from './played-pc.test-support.ts';
import { RandomWork } from './random-work.test-support.ts';

/** How often each happens. What people do is in `RandomWork`. */
const troubles = {
  link: 9,
  call: 30,
  flush: 12,
  'lose call': 2,
  'lose answer': 2,
  kill: 1,
  'kill unstamped': 1,
  'set clock': 1,
  save: 2,
  'cut power': 1.5,
  'set back': 1,
  restore: 1,
  'restore all': 0.5,
};

/** More than are made in any play, and less than a PC leaves out that has lost some. */
const fewStamps = 100_000;

export type Step = [act: string, pc: number, a: number, b: number, c: number];

export interface Script {
  pcs: number;
  steps: Step[];
  /** How many looks at the clock a slice of work lasts. */
  looks: number;
}

/** Steps are data, made before the run: leaving some out shrinks a failure. */
export function randomScript(seed: number): Script {
  let dice = ((seed * 7919) % 2_147_483_646) + 1;
  const throwDice = () => {
    dice = (dice * 48_271) % 2_147_483_647;
    return dice / 2_147_483_647;
  };
  for (let throws = 0; throws < 5; throws++) throwDice();
  const acts = Object.entries({ ...troubles, ...RandomWork.acts });
  const total = acts.reduce((sum, [, weight]) => sum + weight, 0);
  const pick = () => {
    let rest = throwDice() * total;
    return (acts.find(([, weight]) => (rest -= weight) <= 0) ?? ['call'])[0];
  };
  const number = () => Math.floor(throwDice() * 1000);
  const pcs = 2 + Math.floor(throwDice() * 2.3);
  const steps = Array.from(
    { length: 30 + Math.floor(throwDice() * 90) },
    (): Step => [pick(), number(), number(), number(), number()],
  );
  return { pcs, steps, looks: at([2, 4, 20, 100, 1000], seed) };
}

/** In the middle, the first PC puts the whole company back. Nobody removes anything after that, so all of it has to be there. */
export function wholeRestoreScript(seed: number): Script {
  const script = randomScript(seed);
  const acts = script.steps.filter(([act]) => !/clock|restore|power|save/.test(act));
  const third = Math.floor(acts.length / 3);
  const removals = ['remove chat', 'remove line', 'remove task'];
  const between = acts.slice(third, 2 * third).flatMap((step, nth): Step[] => {
    return nth % 5 === 0 ? [step, [at(removals, nth + seed), nth, nth * 7, nth * 3, 5]] : [step];
  });
  const after = acts.slice(2 * third).filter(([act]) => !removals.includes(act));
  const [save, restore]: Step[] = [
    ['save', 0, 0, 0, 0],
    ['restore all', 0, 0, 0, 0],
  ];
  return { ...script, steps: [...acts.slice(0, third), save, ...between, restore, ...after] as Step[] };
}

/**
 * Lets a few PCs work apart and together, with lost calls, kills, power cuts, restored backups and clocks that differ. In the
 * end all must be alike, and no word may stand that somebody wrote over.
 */
export class RandomCompany {
  story: string[] = [];
  readonly #all: readonly PlayedPc[];
  readonly #pristine: DataFile[];
  readonly #saved = new Map<PlayedPc, { file: DataFile; written: number }>();
  readonly #offsets = new Map<PlayedPc, number>();
  #network = new PlayedNetwork([]);
  #work = new RandomWork();
  #time = 0;
  #isPutBack = false;
  #hasLostData = false;
  /** The company that was put back last, while nobody has removed anything since. */
  #returned?: DataFile;

  constructor() {
    this.#all = ['a', 'b', 'c', 'd'].map((name, at) => {
      const pc: PlayedPc = new PlayedPc(name, () => this.#time + (this.#offsets.get(pc) ?? 0), at + 1);
      return pc;
    });
    this.#pristine = this.#all.map((pc) => pc.save());
  }

  /** The fault, if there is one. */
  async play({ pcs, steps, looks }: Script): Promise<string | undefined> {
    this.story = [];
    this.#isPutBack = false;
    this.#hasLostData = false;
    this.#returned = undefined;
    // A clock that is hours behind still shows a time.
    this.#time = Date.UTC(2026, 0);
    this.#offsets.clear();
    this.#saved.clear();
    const playing = this.#all.slice(0, pcs);
    for (const [at, pc] of playing.entries()) pc.load(this.#pristine[at] as DataFile);
    this.#network = new PlayedNetwork(playing);
    this.#work = new RandomWork();
    const machine = busyMachine(looks);
    try {
      for (const step of steps) await this.#step(step);
      this.story.push('--- all link up');
      return await this.#end();
    } catch (error) {
      return `threw: ${(error as Error).message}`;
    } finally {
      machine.rest();
    }
  }

  async #step([act, who, a, b, c]: Step): Promise<void> {
    // People take longer than the least time between two edits.
    this.#time += 1000 + (c % 50);
    const pc = at(this.#network.pcs, who);
    this.#work.time = this.#time;
    this.#work.isClockWrong = (this.#offsets.get(pc) ?? 0) !== 0;
    if (act.startsWith('remove ') || act === 'set clock') this.#returned = undefined;
    const told = await this.#act(act, pc, a, b, c);
    if (told !== undefined) this.story.push(`${pc.name}: ${act} ${told}`);
  }

  async #act(act: string, pc: PlayedPc, a: number, b: number, c: number): Promise<string | undefined> {
    const network = this.#network;
    switch (act) {
      case 'link': {
        const to = at(network.pcs, a);
        if (to === pc || network.linksOf(pc).has(to)) return undefined;
        network.link(pc, to);
        return to.name;
      }
      case 'call':
        return this.#call(pc, a, 'arrives');
      case 'lose call':
        return this.#call(pc, a, 'is lost');
      case 'lose answer':
        return this.#call(pc, a, 'loses its answer');
      case 'flush': {
        const link = at([...network.linksOf(pc).values()], a);
        if (!link?.isSteady) return undefined;
        return link.to.name + (await network.carry(pc, link, () => link.flush()));
      }
      case 'kill':
        pc.start();
        network.join(pc);
        return '';
      case 'kill unstamped': {
        const told = this.#work.act(at(['edit line', 'rename chat', 'edit task', 'say'], a), pc, b, c, a);
        if (told === undefined) return undefined;
        pc.start();
        network.join(pc);
        return told;
      }
      case 'set clock': {
        const hours = at([0, 3, -5], a);
        this.#offsets.set(pc, hours * hourMs);
        return `${hours} h ahead`;
      }
      case 'save':
        this.#saved.set(pc, { file: pc.save(), written: this.#work.count });
        return '';
      case 'cut power':
      case 'set back':
      case 'restore':
      case 'restore all':
        return this.#setBack(pc, act);
      default:
        return this.#work.act(act, pc, a, b, c);
    }
  }

  async #call(pc: PlayedPc, which: number, fate: Fate): Promise<string | undefined> {
    const comingUp = [...this.#network.linksOf(pc).values()].filter(({ isSteady }) => !isSteady);
    const link = at(comingUp, which);
    return link && link.to.name + (await this.#network.carry(pc, link, () => link.step(fate)));
  }

  #setBack(pc: PlayedPc, act: string): string | undefined {
    const [isRestore, isWhole] = [act.startsWith('restore'), act === 'restore all'];
    const saved = this.#saved.get(pc);
    if (!saved || (act === 'cut power' && onDisk(saved.file) !== onDisk(pc.save()))) return undefined;
    // By others than the app: nothing there tells of it, but the time that has passed.
    if (act === 'set back' && this.#offsets.size > 0) return undefined;
    this.#saved.delete(pc);
    this.#hasLostData = true;
    if (isRestore) pc.restore(saved.file, isWhole);
    else pc.load(saved.file);
    this.#isPutBack ||= isWhole;
    this.#returned = isWhole && this.#offsets.size === 0 ? saved.file : undefined;
    this.#work.lose(pc, saved.written);
    this.#network.join(pc);
    return 'to what was saved';
  }

  async #end(): Promise<string | undefined> {
    const { pcs } = this.#network;
    const pairs = pcs.flatMap((pc, first) => pcs.slice(first + 1).map((to) => [pc, to] as const));
    for (let round = 0; ; round++) {
      for (const [pc, to] of pairs) {
        this.#time += 10;
        await this.#network.meet(pc, to);
      }
      // PCs that counted apart may renumber each other in circles, if they always meet in the same order.
      pairs.push(...pairs.splice(0, 1 + (round % 2)));
      const agreement = checkAgreement(pcs);
      if (agreement.areAlike) break;
      if (round < 6) continue;
      this.story.push(...agreement.differences);
      return agreement.fault;
    }
    const leapt = pcs.find(({ numbers }) => numbers.counter() > fewStamps);
    if (leapt && !this.#hasLostData) return `${leapt.name} believes that its data was set back`;
    const { messages = [], tasks = [] } = this.#returned ?? {};
    const isGone = (table: string) => (row: Row) =>
      !at(pcs, 0).db.get(`SELECT 1 FROM ${table} WHERE created_at = ?`, [Number(row.created_at)]);
    if (messages.some(isGone('messages')) || tasks.some(isGone('tasks'))) return 'a record is gone that was put back';
    // Older words stand over newer ones then, as the person wanted.
    const lost = this.#isPutBack ? undefined : this.#work.lostWord(at(pcs, 0));
    if (lost) this.story.push(lost.story);
    return lost?.fault;
  }
}

/**
 * Work that is done in slices of time is cut anywhere, and in the same places whenever the script is played again. Of so many
 * looks at the clock, one finds that a slice is over.
 */
function busyMachine(looks: number): { rest(): void } {
  const { now } = performance;
  let [time, dice] = [performance.now(), looks];
  performance.now = () => {
    dice = (dice * 48_271) % 2_147_483_647;
    time += dice % looks === 0 ? 50 : 0;
    return time;
  };
  return {
    rest: () => {
      performance.now = now;
    },
  };
}

/** One of the list, whatever the number. Of an empty list, nothing. */
function at<Item>(list: readonly Item[], number: number): Item {
  return list[number % list.length] as Item;
}

/** Grows with each commit that a power cut cannot take back. */
function onDisk({ kv = [] }: DataFile): Row['updated_at'] {
  return kv.find(({ ns, key }) => ns === 'sync' && key === 'on-disk')?.updated_at;
}
