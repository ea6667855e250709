import type { Row } from '../../../common/columns.ts';
import type { SyncUnit } from '../../../common/records/sync-unit.ts';
import { hourMs } from '../../../common/time/durations.ts';
import type { Agreement } from './agreement.test-support.ts';
import { checkAgreement } from './agreement.test-support.ts';
import { Cut, type Fate, PlayedLink } from './played-link.test-support.ts';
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
  save: 1,
  'cut power': 0.6,
  restore: 0.5,
};

export type Step = [act: string, pc: number, a: number, b: number, c: number];

export interface Script {
  pcs: number;
  steps: Step[];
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
  return { pcs, steps };
}

const expected = /have to be exchanged|have changed|has yet to be placed|numbers differ yet/;

/**
 * Lets a few PCs work apart and together, with lost calls, kills, power cuts, restored backups and clocks that differ. In the
 * end all must be alike, and no word may stand that somebody wrote over.
 */
export class RandomCompany {
  readonly all: readonly PlayedPc[];
  readonly #pristine: DataFile[];
  readonly #links = new Map<PlayedPc, Map<PlayedPc, PlayedLink>>();
  readonly #saved = new Map<PlayedPc, { file: DataFile; written: number }>();
  readonly #offsets = new Map<PlayedPc, number>();
  #pcs: PlayedPc[] = [];
  #work!: RandomWork;
  #time = 0;
  story: string[] = [];

  constructor() {
    this.all = ['a', 'b', 'c', 'd'].map((name) => {
      const pc: PlayedPc = new PlayedPc(name, () => this.#time + (this.#offsets.get(pc) ?? 0));
      return pc;
    });
    this.#pristine = this.all.map((pc) => pc.save());
  }

  /** The fault, if there is one. */
  async play({ pcs, steps }: Script): Promise<string | undefined> {
    this.story = [];
    this.#time = 1_000_000;
    this.#offsets.clear();
    this.#saved.clear();
    this.#pcs = this.all.slice(0, pcs);
    for (const [at, pc] of this.#pcs.entries()) {
      pc.load(this.#pristine[at] as DataFile);
      this.#started(pc);
    }
    this.#work = new RandomWork();
    try {
      for (const step of steps) await this.#step(step);
      this.story.push('--- all link up');
      return await this.#settle();
    } catch (error) {
      return `threw: ${(error as Error).message}`;
    }
  }

  #started(pc: PlayedPc): void {
    this.#endLinks(pc);
    for (const links of this.#links.values()) links.delete(pc);
    pc.records.onVersion = (unit: SyncUnit, from) => {
      for (const [to, link] of this.#linksOf(pc))
        if (to.name !== from?.id) link.pending.set(`${unit.kind}/${unit.key}`, unit);
    };
    pc.records.onRenumbered = () => this.#endLinks(pc);
  }

  #linksOf(pc: PlayedPc): Map<PlayedPc, PlayedLink> {
    const links = this.#links.get(pc) ?? new Map<PlayedPc, PlayedLink>();
    this.#links.set(pc, links);
    return links;
  }

  #endLinks(pc: PlayedPc): void {
    this.#linksOf(pc).clear();
  }

  async #step([act, who, a, b, c]: Step): Promise<void> {
    this.#time += 1 + (c % 50);
    const pc = this.#pcs[who % this.#pcs.length] as PlayedPc;
    const told = await this.#act(act, pc, a, b, c);
    if (told !== undefined) this.story.push(`${pc.name}: ${act} ${told}`);
  }

  async #act(act: string, pc: PlayedPc, a: number, b: number, c: number): Promise<string | undefined> {
    switch (act) {
      case 'link': {
        const to = this.#pcs[a % this.#pcs.length] as PlayedPc;
        if (to === pc || this.#linksOf(pc).has(to)) return undefined;
        this.#link(pc, to);
        return to.name;
      }
      case 'call':
        return this.#call(pc, a, 'arrives');
      case 'lose call':
        return this.#call(pc, a, 'is lost');
      case 'lose answer':
        return this.#call(pc, a, 'loses its answer');
      case 'flush': {
        const links = [...this.#linksOf(pc).values()];
        const link = links[a % links.length];
        if (!link?.isSteady && !link?.pending.size) return undefined;
        return `${link.to.name} ${await this.#carry(pc, link, () => link.flush())}`;
      }
      case 'kill':
        pc.start();
        this.#started(pc);
        return '';
      case 'kill unstamped': {
        const acts = ['edit line', 'rename chat', 'edit task', 'say'];
        const told = this.#work.act(acts[a % acts.length] as string, pc, b, c, a);
        if (told === undefined) return undefined;
        pc.start();
        this.#started(pc);
        return told;
      }
      case 'set clock': {
        this.#offsets.set(pc, ([0, 3, -5][a % 3] as number) * hourMs);
        return `${[0, 3, -5][a % 3]} h`;
      }
      case 'save':
        this.#saved.set(pc, { file: pc.save(), written: this.#work.count });
        return '';
      case 'cut power':
      case 'restore': {
        const saved = this.#saved.get(pc);
        if (!saved || (act === 'cut power' && onDisk(saved.file) !== onDisk(pc.save()))) return undefined;
        this.#saved.delete(pc);
        if (act === 'restore') pc.restore(saved.file);
        else pc.load(saved.file);
        // Others may have some of it, so nothing is said of what a restore took back.
        this.#work.lose(act === 'restore' ? undefined : pc, act === 'restore' ? 0 : saved.written);
        this.#started(pc);
        return 'to what was saved';
      }
      default:
        return this.#work.act(act, pc, a, b, c);
    }
  }

  #link(pc: PlayedPc, to: PlayedPc): PlayedLink {
    const since = this.#pcs.indexOf(to) + 1;
    pc.know(to, since);
    to.know(pc, this.#pcs.indexOf(pc) + 1);
    const link = new PlayedLink(pc, to);
    this.#linksOf(pc).set(to, link);
    return link;
  }

  async #call(pc: PlayedPc, at: number, fate: Fate): Promise<string | undefined> {
    const links = [...this.#linksOf(pc).values()].filter(({ isSteady }) => !isSteady);
    const link = links[at % links.length];
    return link && `${link.to.name} ${await this.#carry(pc, link, () => link.step(fate))}`;
  }

  /** A call that fails ends its link; so does a renumbering, but for the link over which it came. */
  async #carry(pc: PlayedPc, link: PlayedLink, step: () => Promise<unknown>): Promise<string> {
    try {
      await step();
      if (!this.#linksOf(pc).has(link.to)) this.#linksOf(pc).set(link.to, link);
      return '';
    } catch (error) {
      this.#linksOf(pc).delete(link.to);
      if (error instanceof Cut || expected.test((error as Error).message)) return `fails: ${(error as Error).message}`;
      throw error;
    }
  }

  async #settle(): Promise<string | undefined> {
    for (let round = 0; ; round++) {
      for (const pc of this.#pcs) {
        for (const to of this.#pcs) {
          if (to === pc) continue;
          this.#time += 10;
          const link = this.#link(pc, to);
          for (let calls = 0; this.#linksOf(pc).get(to) === link && !link.isSteady; calls++) {
            const told = await this.#carry(pc, link, () => link.step('arrives'));
            if (told) this.story.push(`${pc.name}: link ${to.name} ${told}`);
            if (calls > 2000) return 'a link-up without end';
          }
          if (!(await this.#flushAll())) return 'pushes without end';
        }
      }
      const agreement: Agreement = checkAgreement(this.#pcs);
      if (agreement.areAlike) break;
      if (round < 5) continue;
      this.story.push(...agreement.differences);
      return agreement.fault;
    }
    const lost = this.#work.lostWord(this.#pcs[0] as PlayedPc);
    if (lost) this.story.push(lost.story);
    return lost?.fault;
  }

  async #flushAll(): Promise<boolean> {
    for (let times = 0; times < 40; times++) {
      const busy = this.#pcs.flatMap((pc) =>
        [...this.#linksOf(pc).values()]
          .filter(({ pending, isSteady }) => isSteady && pending.size > 0)
          .map((link) => ({ pc, link })),
      );
      if (busy.length === 0) return true;
      for (const { pc, link } of busy) await this.#carry(pc, link, () => link.flush());
    }
    return false;
  }
}

/** Grows with each commit that a power cut cannot take back. */
function onDisk({ kv = [] }: DataFile): Row['updated_at'] {
  return kv.find(({ ns, key }) => ns === 'sync' && key === 'on-disk')?.updated_at;
}
