import { eachField } from '../../../../common/columns.ts';
import { asNumber, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { type LineMarks, readLineMarks } from '../../../../common/text/joined-texts.ts';

/** How far each PC, by its number, has changed the file. Zero stands for what PCs agreed on before. */
export type Edits = Record<string, number>;

/** One content of a mirrored file, as PCs tell each other of it. */
export interface FileVersion {
  /** SHA-256; empty when the file was removed. */
  sha: string;
  size: number;
  /** When the file was changed, in ms. */
  mtime: number;
  vv: Edits;
  /** The number of the PC that made this version. */
  by: number;
  /** It may be run as a program. */
  run?: true;
  /** It was written where whoever changes such a file needs the person's yes. */
  asked?: true;
  /**
   * Known on this PC alone: what had been written over or deleted here before this version came, which knew nothing of it.
   * The next change here has seen that, too, or it would come back from a PC that still has it.
   */
  seenHere?: Edits;
  /** Of a text that is joined with what another PC made of it. */
  lines?: LineMarks;
}

const maxPcs = 64;

export function hasAllOf(edits: Edits, others: Edits): boolean {
  return Object.entries(others).every(([pc, count]) => (edits[pc] ?? 0) >= count);
}

export function editsOfBoth(a: Edits, b: Edits): Edits {
  const merged = { ...a };
  for (const [pc, count] of Object.entries(b)) merged[pc] = Math.max(merged[pc] ?? 0, count);
  return merged;
}

/** What the version was written over. Its own text is counted under its PC, or under zero. */
export function editsBefore({ vv, by }: Pick<FileVersion, 'vv' | 'by'>): Edits {
  const { 0: _, [by]: __, ...before } = vv;
  return before;
}

/** One more change by that PC. The time keeps it from giving a count twice after its data was put back to a backup. */
export function addEdit(edits: Edits, pc: number, now: number): Edits {
  return { ...edits, [pc]: Math.max((edits[pc] ?? 0) + 1, Math.floor(now)) };
}

/** "keep": the version here stands. "take": the other one replaces it. "aside": neither saw the other, so both stay. */
export type Choice = 'same' | 'keep' | 'take' | 'aside';

/** `isBare`: it says no more than a missing file does. */
export function chooseVersion(
  here: Pick<FileVersion, 'sha' | 'vv'>,
  other: Pick<FileVersion, 'sha' | 'vv'>,
  isBare: (sha: string) => boolean = (sha) => sha === '',
): Choice {
  if (here.sha === other.sha) return 'same';
  if (hasAllOf(other.vv, here.vv)) return 'take';
  if (hasAllOf(here.vv, other.vv) || isBare(other.sha)) return 'keep';
  return isBare(here.sha) ? 'take' : 'aside';
}

/** Nothing for what is no version. A PC that knows no `vv` and `by` leaves them out. */
export function readVersion(
  state: JsonObject,
  maxBytes: number,
  now: number,
): (FileVersion & { isOld: boolean }) | undefined {
  const { sha, size = 0, mtime = 0, vv = {}, by = 0, run, asked } = state;
  const lines = readLineMarks(state.lines, now);
  const isSound =
    typeof sha === 'string' &&
    /^([0-9a-f]{64})?$/.test(sha) &&
    (asNumber(size) ?? -1) >= 0 &&
    Number(size) <= maxBytes &&
    asNumber(mtime) !== undefined &&
    Number.isSafeInteger(by) &&
    isEdits(vv);
  if (!isSound) return undefined;
  return eachField({
    sha,
    size: Number(size),
    mtime: Number(mtime),
    vv,
    by: Number(by),
    run: run === true || undefined,
    asked: asked === true || undefined,
    lines,
    seenHere: undefined,
    isOld: state.vv === undefined,
  });
}

function isEdits(value: unknown): value is Edits {
  if (!isPlainObject(value)) return false;
  const counts = Object.entries(value);
  const isCount = (count: unknown) => Number.isSafeInteger(count) && Number(count) > 0;
  return counts.length <= maxPcs && counts.every(([pc, count]) => /^\d{1,9}$/.test(pc) && isCount(count));
}
