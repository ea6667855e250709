import { batch, signal } from '@preact/signals';
import { errorText } from '../../../../../common/errors.ts';
import type { PathEntry, PathRead, PathWritten } from '../../../../../common/records/path.ts';
import { secondMs } from '../../../../../common/time/durations.ts';
import { errorDetails, failedWith } from '../../../foundation/link/rpc-error.ts';
import type { FileEdit, KeptEdit } from './kept-edit.ts';

interface FileCalls {
  read(since?: string): Promise<PathRead>;
  write(text: string, base?: string): Promise<PathWritten>;
}

interface FileState {
  phase: 'loading' | 'failed' | Exclude<PathRead['state'], 'same'>;
  size: number;
  dirty?: boolean;
  saving?: boolean;
  /** The file does not exist yet. */
  fresh?: boolean;
  /** The disk holds another version than the one that the person's text began from. */
  changed?: boolean;
  /** The text was just replaced by a newer version. */
  followed?: boolean;
  error?: string;
  /** Why its PC cannot save it now. It is tried again until that PC is back. */
  waits?: string;
  near?: PathEntry[];
}

const keepDelayMs = 500;
const saveAgainMs = 10 * secondMs;

/** A text file in the editor. It never overwrites a change on disk that the person was not told of. */
export class TextFileModel {
  readonly state = signal<FileState>({ phase: 'loading', size: 0 });
  /** Its line ends are LF, whatever the file has. */
  readonly text = signal('');
  #saved = '';
  #crlf = false;
  /** The stamps of the version that the text began from, and of the last one seen on disk. */
  #base = '';
  #seen?: string;
  #looking = false;
  #making = false;
  /** Grows with each load and save: a read that began before one of them is out of date. */
  #turn = 0;
  /** What an earlier page had not saved, until the file has been read. */
  #left?: FileEdit;
  #finding?: Promise<void>;
  #keepTimer?: ReturnType<typeof setTimeout>;
  #saveTimer?: ReturnType<typeof setTimeout>;

  constructor(
    private readonly calls: FileCalls,
    private readonly kept?: Pick<KeptEdit, 'find' | 'put' | 'close'>,
  ) {}

  get unsaved(): boolean {
    const { dirty, saving } = this.state.peek();
    return Boolean(dirty || saving);
  }

  create(): void {
    this.#making = true;
    if (this.state.peek().phase === 'missing') this.#set({ phase: 'text', near: undefined });
  }

  async open(): Promise<void> {
    this.#finding ??= this.#findLeft();
    await this.#finding;
    await (this.unsaved ? this.poll() : this.load());
  }

  /** Drops what was typed before the call, but not what is typed while the answer is on its way. */
  async load(): Promise<void> {
    const turn = ++this.#turn;
    const before = this.text.peek();
    try {
      const read = await this.calls.read();
      if (turn === this.#turn && this.text.peek() === before) this.#take(read, false);
    } catch (error) {
      if (turn !== this.#turn) return;
      this.#set({ phase: this.state.peek().phase === 'text' ? 'text' : 'failed', error: errorText(error) });
    }
  }

  /** Until it is saved, the text outlasts the page from here on. Fails when it can't. */
  async keep(): Promise<void> {
    clearTimeout(this.#keepTimer);
    await this.kept?.put(this.unsaved ? { text: this.text.peek(), base: this.#base } : this.#left);
  }

  close(): void {
    this.keep()
      .catch(() => {})
      .finally(() => this.kept?.close());
  }

  edit(text: string): void {
    this.text.value = text;
    this.#keepSoon();
    const state = this.state.peek();
    const dirty = text !== this.#saved;
    if (dirty !== Boolean(state.dirty) || state.followed || state.error)
      this.#set({ dirty, followed: false, error: undefined });
  }

  async save(): Promise<void> {
    const { phase, saving, dirty, fresh, changed } = this.state.peek();
    if (phase !== 'text' || saving || !(dirty || fresh)) return;
    const text = this.text.peek();
    const base = changed ? undefined : this.#base;
    this.#turn++;
    clearTimeout(this.#saveTimer);
    this.#set({ saving: true, error: undefined, followed: false });
    try {
      const { size, stamp } = await this.calls.write(this.#crlf ? text.replaceAll('\n', '\r\n') : text, base);
      this.#saved = text;
      this.#base = this.#seen = stamp;
      const dirty = this.text.peek() !== text;
      this.#set({ saving: false, size, dirty, fresh: false, changed: false, waits: undefined });
      void this.keep().catch(() => {});
    } catch (error) {
      // Without a stamp, a conflict has another cause, such as a folder in the file's place.
      const stale = base !== undefined && failedWith(error, 'conflict');
      const waits = errorDetails(error).reachable === false ? errorText(error) : undefined;
      this.#set({
        saving: false,
        waits,
        ...(stale ? { changed: true } : { error: waits ? undefined : errorText(error) }),
      });
      if (waits) this.#saveTimer = setTimeout(() => this.#saveAgain(), saveAgainMs);
    }
  }

  async #saveAgain(): Promise<void> {
    // What others wrote there meanwhile, or what the person did here, has ended the wait.
    if (this.state.peek().waits) await this.save();
  }

  /** True when the disk holds a newer version. */
  async poll(): Promise<boolean> {
    const { phase, saving } = this.state.peek();
    if (this.#looking || saving || phase === 'loading') return false;
    const turn = this.#turn;
    const since = phase === 'failed' ? undefined : this.#seen;
    this.#looking = true;
    const read = await this.calls.read(since).catch(() => undefined);
    this.#looking = false;
    if (!read || turn !== this.#turn || read.state === 'same' || read.stamp === since) return false;
    // Its PC may have saved it without being able to say so.
    if (this.state.peek().dirty && plainText(read) !== this.text.peek()) {
      this.#seen = read.stamp;
      this.#set({ changed: true, waits: undefined });
    } else this.#take(read, phase !== 'failed');
    return true;
  }

  #take({ state, text = '', size, stamp, near = [] }: PathRead, followed: boolean): void {
    this.#seen = stamp;
    if (state === 'same') return;
    const phase = state === 'missing' && this.#making ? 'text' : state;
    batch(() => {
      this.state.value = { phase, size, followed, fresh: state === 'missing', ...(phase === 'missing' && { near }) };
      if (state !== 'text' && state !== 'missing') return;
      this.#crlf = text.includes('\r\n');
      this.#base = stamp;
      this.text.value = this.#saved = plainText({ text });
      this.#takeUp(this.#left);
      this.#left = undefined;
    });
    this.#keepSoon();
  }

  async #findLeft(): Promise<void> {
    this.#left = await this.kept?.find().catch(() => undefined);
  }

  #takeUp(left: FileEdit | undefined): void {
    if (!left || left.text === this.#saved) return;
    this.text.value = left.text;
    this.#set({ phase: 'text', near: undefined, dirty: true, changed: left.base !== this.#base });
    this.#base = left.base;
  }

  #keepSoon(): void {
    clearTimeout(this.#keepTimer);
    this.#keepTimer = setTimeout(() => this.keep().catch(() => {}), keepDelayMs);
  }

  #set(patch: Partial<FileState>): void {
    this.state.value = { ...this.state.peek(), ...patch };
  }
}

function plainText({ text = '' }: Pick<PathRead, 'text'>): string {
  return text.replace(/\r\n?/g, '\n');
}

export function fileStatusText(state: FileState, sizeText: string, modifier: string): string {
  if (state.error) return state.error;
  if (state.waits) return `${state.waits} It is saved there once that PC is back`;
  if (state.saving) return 'Saving…';
  if (state.changed) return state.dirty ? `Changed on disk. ${modifier}S keeps your text` : 'Changed on disk';
  if (state.dirty) return `${modifier}S saves`;
  if (state.fresh) return `New file. ${modifier}S creates it`;
  return state.followed ? `Changed on disk, reloaded · ${sizeText}` : sizeText;
}
