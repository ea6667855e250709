import { lstatSync, renameSync, type Stats, statSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import {
  failedStatus,
  fileSig,
  isMissingFile,
  type ReadResult,
  readTextFile,
  type TextLimits,
} from '../../../machine/files/read-text-file.ts';
import { type OwnWrites, writeBytesAtomic, writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { freeRejectedPath, rejectedPath } from './rejected-file.ts';

interface TextDocumentOptions {
  file: string;
  limits: TextLimits;
  clock: Clock;
  writes?: OwnWrites;
  onNotice?: () => void;
}

/** One file that the person and the app both write. It is read again only when its time or size changed. */
export class TextDocument<Problem extends string = string> {
  readonly file: string;
  readonly #notices: NoticeSlot<Problem>;
  #last: ReadResult | undefined;
  #statSig: string | undefined;
  #own: string | undefined;

  constructor(private readonly options: TextDocumentOptions) {
    this.file = options.file;
    this.#notices = new NoticeSlot(options.clock, options.onNotice);
  }

  /** Gives the very same result object while the file is unchanged. */
  check(): ReadResult {
    let status: Stats;
    try {
      status = lstatSync(this.file);
    } catch (error) {
      if (!isMissingFile(error)) throw error;
      if (this.#last?.kind !== 'missing') this.#last = { kind: 'missing' };
      this.#statSig = undefined;
      return this.#last;
    }
    const sig = fileSig(status);
    if (!this.#last || sig !== this.#statSig) this.#last = readTextFile(this.file, this.options.limits, status);
    // Mended rights or a lifted lock change neither time nor size, so a failed read is tried again.
    this.#statSig = this.#last.kind === 'problem' && this.#last.problem === 'unreadable' ? undefined : sig;
    return this.#last;
  }

  safeCheck(): ReadResult {
    try {
      return this.check();
    } catch (error) {
      return failedStatus(error);
    }
  }

  /** Whether the file on disk is another than the one this document last wrote or adopted. */
  isOutside(result: ReadResult): boolean {
    return result.kind === 'missing' || result.sig !== this.#own;
  }

  adopt(sig: string | undefined): void {
    this.#own = sig;
  }

  write(text: string, check?: () => void): void {
    writeFileAtomic(this.file, text, this.options.writes, check);
    this.#last = undefined;
    try {
      this.#own = fileSig(statSync(this.file));
    } catch {
      this.#own = undefined;
    }
  }

  /** Keeps the file as it stands under its rejected name, and says whether that worked. */
  keepRejected(mode: 'move' | 'copy' = 'move'): boolean {
    try {
      if (mode === 'copy' && !lstatSync(this.file).isFile()) return false;
      if (mode === 'move') renameSync(this.file, freeRejectedPath(this.file));
      else if (!this.#isRejected(readFileSync(this.file)))
        writeBytesAtomic(freeRejectedPath(this.file), readFileSync(this.file));
    } catch {
      return false;
    }
    this.#last = undefined;
    return true;
  }

  writeRejected(text: string): void {
    if (!this.#isRejected(Buffer.from(text))) writeFileAtomic(freeRejectedPath(this.file), text, this.options.writes);
  }

  /** The same text is kept already. */
  #isRejected(text: Buffer): boolean {
    return attempt(() => readFileSync(rejectedPath(this.file)).equals(text)) ?? false;
  }

  get notice(): FileNotice<Problem> | undefined {
    return this.#notices.notice;
  }

  setNotice(problem: Problem | undefined, detail?: string): boolean {
    return this.#notices.set(problem, detail);
  }

  /** The next `check` reads the file whatever its time and size, and no file counts as this document's own. */
  forget(): void {
    this.#last = this.#statSig = this.#own = undefined;
  }
}

interface FileNotice<Problem extends string = string> {
  problem: Problem;
  at: number;
  detail?: string;
}

/** What is wrong with one file now, if anything. */
class NoticeSlot<Problem extends string = string> {
  #notice: FileNotice<Problem> | undefined;

  constructor(
    private readonly clock: Clock,
    private readonly onChange?: () => void,
  ) {}

  get notice(): FileNotice<Problem> | undefined {
    return this.#notice;
  }

  /** Says whether the notice changed; the same problem again keeps its time. */
  set(problem: Problem | undefined, detail?: string): boolean {
    const next =
      problem === undefined ? undefined : dropUndefined<FileNotice<Problem>>({ problem, at: this.clock.now(), detail });
    if (next?.problem === this.#notice?.problem && next?.detail === this.#notice?.detail) return false;
    this.#notice = next;
    this.onChange?.();
    return true;
  }
}
