import { attempt } from '../../../../common/attempt.ts';
import { batchesOf } from '../../../../common/batches.ts';
import {
  type Clash,
  type LineMarks,
  type MarkedText,
  markedText,
  marksAfterEdit,
  marksOf,
  textOfLines,
} from '../../../../common/text/joined-texts.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { mostThreads } from '../../../../machine/files/hash-threads.ts';
import type { FileFacts } from './disk.ts';
import { FilePlaces, mayRun, modeFor } from './file-places.ts';
import { addEdit, chooseVersion, editsBefore, editsOfBoth, type FileVersion, hasAllOf } from './file-version.ts';
import type { MirrorEntry } from './mirror-entries.ts';
import { type MirroredTree, type MirrorHost, NobodyHasIt } from './mirrored-tree.ts';
import { pauses } from './pauses.ts';
import { type StandingFile, StandingFiles } from './standing-files.ts';

type Taken = 'kept' | undefined;

const maxTries = 8;
/** So many are looked at in one transaction. */
const atOnce = 32;

/**
 * Keeps files alike on several PCs. Each version says which edits it has seen, so that only what was seen is ever replaced:
 * of two edits that knew nothing of each other, one stays beside the other. What follows from a look at a file is done in
 * the same step, and after every wait it is looked at again.
 */
export class Mirror {
  readonly files: StandingFiles;
  readonly places: FilePlaces;

  constructor(
    readonly tree: MirroredTree,
    readonly host: MirrorHost,
  ) {
    this.files = new StandingFiles(tree);
    this.places = new FilePlaces(tree, host, this.files);
  }

  /** Looks for what has changed at these paths and below them, or everywhere. */
  async look(paths?: readonly string[]): Promise<void> {
    const [there, known] = [new Set<string>(), new Set<string>()];
    const pause = pauses();
    for (const below of paths ? outermost(paths) : [undefined]) {
      for (const path of await this.files.list(below)) there.add(path);
      for (const path of this.tree.entries.paths(below)) known.add(path);
      await pause();
    }
    // What has gone is told first: a folder may stand where a file was.
    const gone = [...known].filter((path) => !there.has(path));
    await this.#lookAtAll(gone);
    await this.#lookAtAll([...there]);
  }

  async #lookAtAll(paths: readonly string[]): Promise<void> {
    const { entries } = this.tree;
    const pause = pauses();
    const looks = new Set<Promise<unknown>>();
    for (const some of batchesOf(paths, atOnce)) {
      const look = () => some.filter((path) => !this.#lookAtNow(path));
      const later = attempt(() => entries.together(() => this.files.inOneStep(look))) ?? some;
      for (const path of later) {
        const look: Promise<unknown> = this.#tryLookAt(path).then(() => looks.delete(look));
        looks.add(look);
        // To read a large file takes long.
        if (looks.size >= mostThreads) await Promise.race(looks);
        await pause();
      }
      await pause();
    }
    await Promise.all(looks);
  }

  /** Says whether it could be done in one step. */
  #lookAtNow(path: string): boolean {
    const entry = this.tree.entries.get(path);
    const found = entry?.waits && !entry.isRefused ? undefined : attempt(() => this.files.findNow(path, entry));
    if (found) this.#follow(path, found, entry);
    return found !== undefined;
  }

  /** Takes in a version of another PC. "kept": the one here stands, and is news to the others. */
  async take(path: string, given: FileVersion, from?: string, isAllowed = false): Promise<Taken> {
    let part: string | undefined;
    const checkNumbers = this.numbersCheck();
    try {
      for (let tries = 0; tries < maxTries; tries++) {
        const entry = this.tree.entries.get(path);
        const found = await this.files.find(path, entry);
        checkNumbers();
        if (!this.tree.entries.isStill(path, entry)) continue;
        if (!found) return this.letWait(path, given);
        const here = this.#versionHere(path, found, entry);
        const isBare = (sha: string) => sha === '' || this.tree.isBare?.(path, sha) === true;
        const choice = chooseVersion(here, given, isBare);
        if (choice === 'same') return this.#join(path, given, here, found, entry);
        if (choice === 'keep') {
          this.#settle(path, here, found.facts);
          return 'kept';
        }
        if (!isAllowed && this.needsYes(path, given)) return this.letWait(path, given);
        if (given.sha && !part) {
          part = await this.host.pull(path, given, from);
          continue;
        }
        if (!this.files.isStill(path, found)) continue;
        if (given.sha && !this.places.makeRoom(path)) return this.letWait(path, given);
        const joined = choice === 'aside' && part ? this.#joined(path, here, given, part) : undefined;
        if (joined) {
          this.places.put(path, joined, part, found.facts);
          part = undefined;
          return 'kept';
        }
        if (choice === 'aside') this.places.moveAside(path, here.by, here.sha);
        const seenHere = !hasAllOf(given.vv, here.vv) && { seenHere: editsBefore(here) };
        this.places.put(path, { ...given, ...seenHere }, part, found.facts);
        part = undefined;
        return undefined;
      }
      throw new Error('it changed here meanwhile');
    } finally {
      if (part) this.tree.disk.removeFile(part);
    }
  }

  /** Both in one, which now lies in `part`. Another PC that joins them makes the same of them. */
  #joined(path: string, here: FileVersion, given: FileVersion, part: string): FileVersion | undefined {
    const join = this.tree.joins?.(path);
    const [ours, theirs] = join ? [this.#text(this.files.full(path), here.sha), this.#text(part, given.sha)] : [];
    if (!join || ours === undefined || theirs === undefined) return undefined;
    const both = join(
      markedText(ours, here.lines),
      given.lines ? markedText(theirs, given.lines) : this.#unmarked(theirs, given),
    );
    const text = textOfLines(both);
    const clash = both.clash ?? (given.lines ? undefined : onlyInOne(ours, theirs));
    if (clash) this.host.clashed?.(path, clash);
    this.tree.disk.write(part, text);
    const [by, now] = [this.host.self(), this.host.now()];
    const asked = this.host.asksHere?.(path) || (here.asked && given.asked);
    return {
      sha: sha256Hex(text),
      size: Buffer.byteLength(text),
      // Whoever has read either of them sees that this is another one.
      mtime: Math.max(here.mtime, given.mtime) + 1,
      vv: addEdit(editsOfBoth(here.vv, given.vv), by, now),
      by,
      lines: marksOf(both),
      ...(here.run && { run: here.run }),
      ...(asked && { asked }),
    };
  }

  /** Gives what fails once PCs have other numbers than now. */
  numbersCheck(): () => void {
    const before = this.host.numbering?.();
    return () => {
      if (this.host.numbering?.() !== before) throw new Error('the numbers of PCs have changed meanwhile');
    };
  }

  /** One yes is enough for all of the person's PCs. */
  needsYes(path: string, { asked }: FileVersion): boolean {
    return !asked && this.host.asksHere?.(path) === true;
  }

  /** Keeps the version until the file may change. */
  letWait(path: string, waits: FileVersion): undefined {
    const entry = this.tree.entries.get(path);
    const isKnown = entry?.isRefused && entry.waits?.sha === waits.sha;
    this.tree.entries.put(path, { ...entry, waits, isRefused: isKnown || undefined });
  }

  async #tryLookAt(path: string): Promise<void> {
    try {
      await this.#lookAt(path);
    } catch (error) {
      this.host.failed(path, error);
    }
  }

  async #lookAt(path: string): Promise<void> {
    const { entries } = this.tree;
    const entry = entries.get(path);
    if (entry?.waits && !entry.isRefused) {
      await this.#takeWaiting(path, entry.waits);
      this.host.report(path);
    } else {
      const found = await this.files.find(path, entry);
      if (!found) return;
      if (entries.isStill(path, entry)) this.#follow(path, found, entry);
      else this.host.later([path]);
    }
  }

  /** Writes down what was found, and tells the other PCs of it. */
  #follow(path: string, found: StandingFile, entry?: MirrorEntry): void {
    if (found.isCutOff && entry?.here) {
      this.tree.entries.put(path, { waits: entry.here, facts: entry.facts });
      this.host.later([path]);
      return;
    }
    const version = this.#versionHere(path, found, entry);
    // Nothing has happened to a file that the person keeps as it is.
    if (entry?.isRefused && version === entry.here) return;
    if (version.sha || entry) this.#settle(path, version, found.facts, entry);
    this.host.report(path);
  }

  async #takeWaiting(path: string, version: FileVersion): Promise<void> {
    try {
      await this.take(path, version);
    } catch (error) {
      const entry = this.tree.entries.get(path);
      const found = error instanceof NobodyHasIt ? await this.files.find(path) : undefined;
      if (!found || !this.tree.entries.isStill(path, entry)) throw error;
      this.#settle(path, this.#versionHere(path, found, entry), found.facts);
    }
  }

  /** The version that stands on the disk: the known one, or a new one when somebody changed the file. */
  #versionHere(path: string, { sha, facts, isCutOff }: StandingFile, entry?: MirrorEntry): FileVersion {
    const { here: known, waits } = entry ?? {};
    const self = this.host.self();
    const run = facts && facts.mode === undefined ? known?.run : mayRun(facts);
    const gone = { sha: '', size: 0, mtime: 0, by: self };
    if (isCutOff || (!known && !sha)) return { ...gone, vv: {} };
    if (known && known.sha === sha && (!sha || known.run === run)) return this.#marked(path, known, entry);
    // The program had ended when it had just put it there.
    if (sha && waits?.sha === sha) return { ...waits, vv: editsOfBoth(known?.vv ?? {}, waits.vv) };
    const twin = this.tree.twin?.(path, sha);
    if (twin) return twin;
    const agreed = known || !sha ? undefined : this.tree.agreed?.(path);
    const before = known ? editsOfBoth(known.vv, known.seenHere ?? {}) : agreed ? { 0: 1 } : {};
    const vv = agreed?.has(sha) ? before : addEdit(before, self, this.#editedAt(facts));
    const asked = this.host.asksHere?.(path) ? { asked: true as const } : {};
    if (!facts) return { ...gone, vv, ...asked };
    const lines = this.#marks(path, sha, (text) =>
      marksAfterEdit(known?.lines, text, this.host.id(self), vv[self] ?? this.host.now()),
    );
    return { sha, size: facts.size, mtime: facts.mtime, vv, by: self, ...(run && { run }), ...asked, ...lines };
  }

  /** One from before texts had marks, or from a PC that gives none. */
  #marked(path: string, known: FileVersion, entry?: MirrorEntry): FileVersion {
    if (known.lines || !known.sha || entry?.isRefused) return known;
    const lines = this.#marks(path, known.sha, (text) => marksOf(this.#unmarked(text, known)));
    return lines ? { ...known, ...lines } : known;
  }

  /** Whatever the version says of its edits, its text has seen. Which of them brought a line is unknown, so the last one counts. */
  #unmarked(text: string, { vv, by }: FileVersion): MarkedText {
    const [pc, at] = [this.host.id(by), vv[by] ?? 0];
    const seen = Object.fromEntries(Object.entries(vv).map(([n, time]) => [this.host.id(Number(n)), time]));
    return { seen, lines: text.split('\n').map((line) => ({ text: line, pc, at })) };
  }

  #marks(path: string, sha: string, marksOfText: (text: string) => LineMarks): Pick<FileVersion, 'lines'> | undefined {
    const text = this.tree.joins?.(path) && this.#text(this.files.full(path), sha);
    return text === undefined ? undefined : { lines: marksOfText(text) };
  }

  #text(file: string, sha: string): string | undefined {
    const text = this.tree.disk.text(file);
    return text !== undefined && sha256Hex(text) === sha ? text : undefined;
  }

  /** A file that a backup brought back was edited when it says, or it would beat what others have written since. */
  #editedAt(facts?: FileFacts): number {
    const isRestored = facts !== undefined && facts.mtime <= (this.host.restoredAt?.() ?? 0);
    return isRestored ? facts.mtime : this.host.now();
  }

  #settle(path: string, here: FileVersion, facts?: FileFacts, before?: MirrorEntry): void {
    const kept = facts && !this.tree.disk.mayStillChange(facts) ? { facts } : {};
    if (before && before.here === here && !before.waits && before.facts?.ctime === kept.facts?.ctime) return;
    this.tree.entries.put(path, { here, ...kept });
  }

  /** Both PCs have the same content, perhaps by different edits. */
  #join(path: string, given: FileVersion, here: FileVersion, found: StandingFile, entry?: MirrorEntry): Taken {
    const vv = entry?.here ? editsOfBoth(given.vv, here.vv) : given.vv;
    const isNews = !hasAllOf(given.vv, vv);
    const seen = hasAllOf(given.vv, here.vv)
      ? given.run
      : hasAllOf(here.vv, given.vv)
        ? here.run
        : given.run || here.run;
    const { run: _, ...rest } = given;
    const joined = { ...rest, vv, ...(seen && { run: seen }) };
    const { facts } = found;
    if (facts?.mode !== undefined && mayRun(facts) !== seen) {
      this.tree.disk.setMode(this.files.full(path), modeFor(facts.mode, seen));
      this.tree.entries.put(path, { here: joined });
    } else this.#settle(path, joined, facts);
    return isNews || seen !== given.run ? 'kept' : undefined;
  }
}

/** An older version of the app doesn't say which lines are new, so one that was taken out here is back. */
function onlyInOne(ours: string, theirs: string): Clash {
  const [a, b] = [ours, theirs].map((text) => text.split('\n').filter((line) => line.trim())) as [string[], string[]];
  return [a.filter((line) => !b.includes(line)).join('\n'), b.filter((line) => !a.includes(line)).join('\n')];
}

/** Without those that lie below another one. */
function outermost(paths: readonly string[]): string[] {
  const all = new Set(paths);
  const isInside = (path: string) => {
    for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1))
      if (all.has(path.slice(0, end))) return true;
    return path !== '' && all.has('');
  };
  return [...all].filter((path) => !isInside(path));
}
