import type { Database } from '../../../storage/database.ts';
import { MemoryDisk } from '../mirror/memory-disk.test-support.ts';
import { PlayedMesh } from './played-mesh.test-support.ts';
import { PlayedPc, root, type Saved } from './played-pc.test-support.ts';

/** Two names that are one on some disks, as their case or the form of their letters doesn't count there. */
const twins = [
  ['a', 'A'],
  ['\u00e9', 'e\u0301'],
];
const likelihoods =
  `edit edit edit edit edit half delete delete rename link unlink kill die cut up up backup restore tick
  watch watch watch flush flush run run run run run run run run run run run run`.split(/\s+/);

export interface Step {
  what: string;
  pc: number;
  other: number;
  path: string;
  to: string;
  r: number;
}

export interface Script {
  pcs: number;
  caseless: boolean[];
  offsets: number[];
  /** A restore brings back the files, too. */
  restoresFiles: boolean;
  /** Two versions of a file become one text, with a line for each. */
  joins?: boolean;
  steps: Step[];
}

export function randomFrom(seed: number): (below: number) => number {
  let state = Math.imul(seed + 1, 2654435761) >>> 0 || 1;
  return (below) => {
    state ^= state << 13;
    state ^= state >>> 17;
    state ^= state << 5;
    state >>>= 0;
    return state % below;
  };
}

export function randomScript(seed: number): Script {
  const random = randomFrom(seed);
  for (let warm = 0; warm < 5; warm++) random(9);
  const pcs = 2 + random(2);
  // And a file and a folder of one name.
  const paths = [...(twins[seed % 2] ?? []), 'd', 'd/x', 'b'];
  const used = 1 + random(paths.length);
  const steps = Array.from({ length: 15 + random(70) }, () => {
    const [what, pc] = [likelihoods[random(likelihoods.length)] as string, random(pcs)];
    const [path, to] = [paths[random(used)] as string, paths[random(paths.length)] as string];
    return { what, pc, other: (pc + 1 + random(pcs - 1)) % pcs, path, to, r: random(1000) };
  });
  const each = <Value>(make: () => Value) => [make(), make(), make()];
  return {
    pcs,
    steps,
    restoresFiles: random(2) === 0,
    caseless: each(() => random(3) === 0),
    offsets: each(() => (random(17) - 8) * 3_600_000),
  };
}

/** Three PCs with steps such as "1 edit a" and "1 up 2", of which each is over before the next begins. */
export function scriptOf(text: string): Script {
  const run = { what: 'run', pc: 0, other: 0, path: '', to: '', r: 11 };
  const steps = text.split(', ').flatMap((each) => {
    const [pc, what = '', on = ''] = each.split(' ');
    const step = { ...run, what, pc: Number(pc) - 1, other: Number(on) - 1, path: on, r: 0 };
    return [step, ...Array<Step>(8).fill(run)];
  });
  return { pcs: 3, steps, restoresFiles: false, caseless: [], offsets: [] };
}

/** Plays the steps, lets everything come to rest with all links up, and says what is wrong then. */
export async function playFolder(
  script: Script,
  databases: readonly Database[],
  tell: (line: string) => void = () => {},
): Promise<string | undefined> {
  const mesh = new PlayedMesh(randomFrom(script.steps.length + 7));
  const pcs: PlayedPc[] = [];
  for (let n = 1; n <= script.pcs; n++) {
    const pc = new PlayedPc(
      n,
      mesh,
      databases[n - 1] as Database,
      new MemoryDisk(script.caseless[n - 1]),
      pcs,
      script.joins,
    );
    pc.offset = script.offsets[n - 1] ?? 0;
    pcs.push(pc);
  }
  for (const pc of pcs) pc.start();
  const people = new People(pcs, script, tell);
  for (const step of script.steps) {
    mesh.time += 1 + (step.r % 7);
    people.finishSome();
    await people.take(step);
  }
  people.finishSome(true);
  tell('-- rest');
  let [last, now] = ['', 'begun'];
  for (let round = 0; last !== now || round < 4; round++) {
    if (round === 14) return 'never at rest';
    mesh.time += 1000;
    for (const pc of pcs) {
      if (round === 0) for (const other of pcs) pc.cut(other);
      pc.run.background(pc.run.kind.mirror.look(taken(pc.noticed)));
    }
    await mesh.rest();
    for (const pc of pcs) {
      for (const other of pcs) if (other !== pc) pc.run.background(pc.run.linkUp(other));
      await mesh.rest();
    }
    for (let push = 0; push < 5; push++) {
      for (const pc of pcs) pc.run.background(pc.run.flush());
      await mesh.rest();
    }
    [last, now] = [now, JSON.stringify(pcs.map((pc) => [pc.disk.files(root), pc.counter]))];
  }
  for (const pc of pcs) tell(`${pc.n} holds ${JSON.stringify(pc.disk.files(root))}`);
  return people.fault();
}

function taken(noticed: Set<string>): string[] {
  const all = [...noticed];
  noticed.clear();
  return all;
}

/** The people at the PCs. Each writes a new word over the one that they saw. */
class People {
  readonly #written = new Set<string>();
  /** Words that somebody saw and wrote over, or deleted. */
  readonly #dismissed = new Map<string, string>();
  /** Words that another step than an edit may have brought back, or taken away, for good. */
  readonly #excused = new Set<string>();
  readonly #lost = new Set<string>();
  readonly #removed = new Set<string>();
  readonly #saves: { pc: PlayedPc; path: string; word: string; left: number }[] = [];
  readonly #backups = new Map<PlayedPc, Saved>();

  constructor(
    private readonly pcs: PlayedPc[],
    private readonly script: Script,
    private readonly tell: (line: string) => void,
  ) {}

  /** Large files are not written at once. */
  finishSome(all = false): void {
    for (const save of [...this.#saves]) {
      if (--save.left > 0 && !all) continue;
      this.#saves.splice(this.#saves.indexOf(save), 1);
      const { pc, path, word } = save;
      // Where it was moved to, the program goes on writing.
      const moved = Object.entries(pc.disk.files(root)).find(
        ([, text]) => text === word.slice(0, 2) || text === `~${word}`,
      );
      pc.disk.write(`${root}/${moved?.[0] ?? path}`, word, pc.now());
      this.#written.add(word);
      pc.noticed.add(moved?.[0] ?? path);
      this.tell(`${pc.n} has saved ${word} in ${moved?.[0] ?? path}`);
    }
  }

  async take({ what, pc: at, other: to, path, to: target, r }: Step): Promise<void> {
    const [pc, other] = [this.pcs[at] as PlayedPc, this.pcs[to] as PlayedPc];
    const { disk, mesh, run } = pc;
    const full = `${root}/${path}`;
    const isBeingSaved = (place: string) =>
      this.#saves.some(
        (save) =>
          save.pc === pc &&
          [save.path, place]
            .map((each) => each.normalize()[0]?.toLowerCase())
            .every((first, _, [other]) => first === other),
      );
    switch (what) {
      case 'edit':
      case 'half':
        if (!isBeingSaved(path)) this.#edit(pc, path, what === 'half' && !this.script.joins ? 1 + (r % 9) : 0);
        break;
      case 'delete': {
        const text = disk.read(full);
        if (text === undefined || isBeingSaved(path)) break;
        this.#dismiss(text, path);
        this.#remove(pc, path);
        this.tell(`${pc.n} deletes ${path} (${text})`);
        break;
      }
      case 'rename': {
        const [text, there] = [disk.read(full), disk.at(`${root}/${target}`)];
        const isSame =
          disk.isCaseless && path !== target && path.toLowerCase().normalize() === target.toLowerCase().normalize();
        const blocked = target.includes('/') && disk.at(`${root}/d`) && disk.at(`${root}/d`)?.kind !== 'folder';
        if (text === undefined || path === target || (there && !isSame) || blocked || isBeingSaved(path)) break;
        if (target.startsWith(`${path}/`)) break;
        for (const word of wordsIn(text)) this.#excused.add(word);
        disk.rename(full, `${root}/${target}`);
        for (const changed of [path, target]) pc.noticed.add(changed);
        this.tell(`${pc.n} renames ${path} to ${target} (${text})`);
        break;
      }
      case 'link':
        if (disk.at(`${root}/d`)) break;
        disk.link(`${root}/d`);
        // Nobody can tell that something else was deleted there.
        for (const [word, place] of this.#dismissed) if (place.startsWith('d')) this.#excused.add(word);
        this.tell(`${pc.n} links d to elsewhere`);
        break;
      case 'unlink':
        if (disk.at(`${root}/d`)?.kind !== 'other') break;
        disk.unlink(`${root}/d`);
        pc.noticed.add('d');
        this.tell(`${pc.n} removes the link d`);
        break;
      case 'kill':
        pc.start();
        this.tell(`${pc.n} is killed`);
        break;
      case 'die':
        pc.diesPlacing = true;
        this.tell(`${pc.n} ends as soon as it has put a file into its place`);
        break;
      case 'cut':
        pc.cut(other);
        this.tell(`the link of ${pc.n} and ${other.n} is cut`);
        break;
      case 'up':
        run.background(run.linkUp(other));
        other.run.background(other.run.linkUp(pc));
        this.tell(`${pc.n} and ${other.n} link up`);
        break;
      case 'backup':
        this.#backups.set(pc, pc.save());
        this.tell(`${pc.n} is backed up`);
        break;
      case 'restore':
        this.#restore(pc);
        break;
      case 'tick':
        mesh.time += 1000 * r;
        break;
      case 'watch':
        run.background(run.kind.mirror.look(taken(pc.noticed)));
        break;
      case 'flush':
        run.background(run.flush());
        break;
      default:
        for (let steps = 0; steps < 1 + (r % 12); steps++) await mesh.step();
    }
  }

  fault(): string | undefined {
    const { pcs } = this;
    const held = pcs.map((pc) => new Set(Object.values(pc.disk.files(root)).flatMap(wordsIn)));
    for (const word of this.#written) {
      if (!this.#dismissed.has(word) && !this.#lost.has(word) && !held.some((words) => words.has(word)))
        return 'edit lost';
    }
    const hasLink = pcs.some((pc) => pc.disk.at(`${root}/d`)?.kind === 'other');
    const isCaseless = pcs.some((pc) => pc.disk.isCaseless);
    const views = pcs.map((pc) => {
      const files = Object.entries(pc.disk.files(root)).filter(([path]) => !(hasLink && /^d(\/| |$)/i.test(path)));
      return JSON.stringify(
        files.map(([path, text]) => [isCaseless ? path.toLowerCase().normalize() : path, text]).sort(),
      );
    });
    if (new Set(views).size > 1) return 'apart';
    for (const word of pcs.flatMap((pc) => [...pc.unnoted].flatMap(wordsIn))) this.#excused.add(word);
    for (const [word, path] of this.#dismissed) {
      // With the file goes what was known of its lines: it stays as another PC has joined it.
      if (this.script.joins && this.#removed.has(path)) continue;
      if (!this.#excused.has(word) && pcs.some((pc) => wordsIn(pc.disk.read(`${root}/${path}`)).includes(word)))
        return 'came back';
    }
    return undefined;
  }

  #edit(pc: PlayedPc, path: string, later: number): void {
    const { disk } = pc;
    const word = `w${String(this.#written.size + this.#saves.length + 1).padStart(3, '0')}`;
    const folder = path.includes('/') ? disk.at(`${root}/d`) : undefined;
    if (folder?.kind === 'other' || disk.at(`${root}/${path}`)?.kind === 'other') return;
    if (folder?.kind === 'file') this.#remove(pc, 'd', true);
    if (disk.at(`${root}/${path}`)?.kind === 'folder') {
      for (const inner of Object.keys(disk.files(`${root}/${path}`))) this.#remove(pc, `${path}/${inner}`, true);
      disk.removeEmptyFolder(`${root}/${path}`);
    }
    const before = disk.read(`${root}/${path}`);
    if (before) this.#dismiss(before, path);
    disk.write(`${root}/${path}`, later ? `~${word}` : word, pc.now());
    if (later) this.#saves.push({ pc, path, word, left: later });
    else this.#written.add(word);
    pc.noticed.add(path);
    this.tell(`${pc.n} writes ${word} over ${before ?? 'nothing'} in ${path}${later ? ', not all of it yet' : ''}`);
  }

  #remove(pc: PlayedPc, path: string, isSeen = false): void {
    this.#removed.add(path);
    const text = pc.disk.read(`${root}/${path}`);
    if (text !== undefined && isSeen) this.#dismiss(text, path);
    pc.disk.removeFile(`${root}/${path}`);
    pc.noticed.add(path);
  }

  #dismiss(text: string, path: string): void {
    for (const word of wordsIn(text)) if (this.#written.has(word)) this.#dismissed.set(word, path);
  }

  /** What only this PC had, and its deletions since, end by the person's own act. */
  #restore(pc: PlayedPc): void {
    const backup = this.#backups.get(pc);
    if (!backup || this.#saves.some((save) => save.pc === pc)) return;
    const { restoresFiles } = this.script;
    if (restoresFiles) for (const word of Object.values(pc.disk.files(root)).flatMap(wordsIn)) this.#lost.add(word);
    // Of these it has forgotten what others did to them.
    for (const word of this.#dismissed.keys()) this.#excused.add(word);
    for (const { text } of [...backup.nodes.values(), ...pc.disk.nodes.values()])
      for (const word of wordsIn(text)) this.#excused.add(word);
    pc.load(backup, restoresFiles);
    this.tell(`${pc.n} is put back to its backup`);
  }
}

function wordsIn(text = ''): string[] {
  return text.split('\n');
}
