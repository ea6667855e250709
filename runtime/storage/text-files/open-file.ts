import { systemClock } from '../../../common/time/clock.ts';
import {
  type ReadProblem,
  type ReadResult,
  readTextFile,
  type TextLimits,
} from '../../../machine/files/read-text-file.ts';
import type { OwnWrites } from '../../../machine/files/write-file-atomic.ts';
import type { Log } from '../../../machine/log/log.ts';
import { openFileProblems } from './open-file-problems.ts';
import { TextDocument } from './text-document.ts';

type Parsed<Value> = { value: Value } | { problem: string };

interface OpenFileOptions<Value> {
  file: string;
  /** How notices and the log name the file. */
  label: string;
  limits: TextLimits;
  /** The value while the file is missing. */
  empty: Value;
  parse(text: string): Parsed<Value>;
  log?: Log;
  writes?: OwnWrites;
  /** Keeps the last good value over a restart, for files whose loss would be grave. */
  memory?: ValueMemory;
}

export interface ValueMemory {
  recall(): unknown;
  keep(value: unknown): void;
}

const problemTexts: Record<ReadProblem, string> = {
  'too-large': 'too large to read',
  'not-text': 'not UTF-8 text',
  unreadable: 'cannot be read',
};

/** A file the person edits, read for its parsed value. While an edit is broken, the last good value stays. */
export class OpenFile<Value> {
  readonly #document: TextDocument;
  #good: { value: Value; text?: string };
  #hasRead = false;
  #problem: string | undefined;
  #seen: ReadResult | undefined;

  constructor(private readonly options: OpenFileOptions<Value>) {
    const { file, limits, writes, empty } = options;
    this.#document = new TextDocument({ file, limits, writes, clock: systemClock });
    this.#good = { value: empty };
  }

  read(): { value: Value; text?: string; problem?: string } {
    const result = this.#document.safeCheck();
    if (result !== this.#seen) {
      this.#seen = result;
      this.#setProblem(this.#takeIn(result));
    }
    return this.#problem === undefined ? { ...this.#good } : { value: this.#good.value, problem: this.#problem };
  }

  /** Whether the file now holds something else than `text`; no text stands for a missing file. */
  changedSince(text: string | undefined): boolean {
    const result = readTextFile(this.options.file, this.options.limits);
    if (result.kind === 'missing') return text !== undefined;
    return result.kind !== 'ok' || result.text !== text;
  }

  /** `check` runs just before the old file goes, when the new text is on the disk. */
  write(text: string, check?: () => void): void {
    this.#document.write(text, check);
    this.#seen = undefined;
  }

  /**
   * Just before the file goes: what can't be used is kept beside it. Sooner, a full disk could leave no file at all, and a missing
   * one has no last good value.
   */
  keepUnusable(): void {
    if (this.read().problem !== undefined && !this.#document.keepRejected('copy')) this.#document.keepRejected();
  }

  close(): void {
    if (this.#problem !== undefined) openFileProblems.set(this.options.file, undefined);
    this.#problem = this.#seen = undefined;
  }

  /** Gives the problem that keeps the result from being used. */
  #takeIn(result: ReadResult): string | undefined {
    const problem = this.#problemOf(result);
    const { memory, empty, parse } = this.options;
    if (problem === undefined) memory?.keep(this.#good.value);
    else if (!this.#hasRead && memory) {
      // Checked like a file, since another version of the app may have kept it.
      const recalled = memory.recall();
      const text = typeof recalled === 'string' ? recalled : JSON.stringify(recalled);
      const parsed = text === undefined ? { value: empty } : parse(text);
      if ('value' in parsed) this.#good = parsed;
    }
    this.#hasRead = true;
    return problem;
  }

  #problemOf(result: ReadResult): string | undefined {
    if (result.kind === 'problem') return problemTexts[result.problem];
    if (result.kind === 'missing') {
      this.#good = { value: this.options.empty };
      return undefined;
    }
    try {
      const parsed = this.options.parse(result.text);
      if ('problem' in parsed) return parsed.problem;
      this.#good = { value: parsed.value, text: result.text };
      return undefined;
    } catch {
      return 'cannot be used';
    }
  }

  #setProblem(problem: string | undefined): void {
    if (problem === this.#problem) return;
    this.#problem = problem;
    const { file, label, log } = this.options;
    if (problem === undefined) log?.info('open file usable again', { file: label });
    else log?.warn('open file not used, its last good state stays', { file: label, problem });
    openFileProblems.set(file, problem === undefined ? undefined : { label, problem, at: systemClock.now() });
  }
}
