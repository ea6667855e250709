import { batch, signal } from '@preact/signals';
import { errorText } from '../../../../../common/errors.ts';
import type { ChatNotes } from '../../../../../common/records/chat-notes.ts';
import { mergeEdits } from '../../../../../common/text/merge-edits.ts';
import { failedWith } from '../../../foundation/link/rpc-error.ts';

interface NotesCalls {
  get(): Promise<ChatNotes>;
  /** Refused with "conflict" when the notes have another version than that. */
  save(text: string, onlyOver: number): Promise<ChatNotes>;
}

export interface NotesState extends Pick<ChatNotes, 'version' | 'updatedBy' | 'updatedAt'> {
  loaded?: boolean;
  dirty?: boolean;
  saving?: boolean;
  error?: string;
}

const sendsInARow = 3;

/**
 * A chat's notes in the editor: saved when the person pauses, and replaced only while they have typed nothing. What others
 * saved meanwhile, also while this page could not be told of it, stays beside what the person typed.
 */
export class NotesAutosave {
  readonly state = signal<NotesState>({ version: 0 });
  readonly text = signal('');
  #timer?: ReturnType<typeof setTimeout>;
  #sending?: Promise<void>;
  /** What the person's typing began from. */
  #stored: Pick<ChatNotes, 'text' | 'version'> = { text: '', version: 0 };
  /** Its answer may have been lost. */
  #sent?: string;
  /** The highest version that anybody is known to have saved. */
  #newest = 0;
  /** Others may have saved what this page was not told of. */
  #isBehind = false;

  constructor(
    private readonly calls: NotesCalls,
    private readonly delayMs = 1000,
  ) {}

  get unsaved(): boolean {
    const { dirty, saving } = this.state.peek();
    return Boolean(dirty || saving);
  }

  async load(): Promise<void> {
    const began = this.state.peek().version;
    try {
      const { text, version, updatedBy, updatedAt } = await this.calls.get();
      const now = this.state.peek().version;
      // A save or a later read may have overtaken this answer.
      if (this.unsaved || (now !== began && version < now)) return;
      this.#stored = { text, version };
      this.#isBehind = false;
      batch(() => {
        this.text.value = text;
        this.state.value = { loaded: true, version, updatedBy, updatedAt };
      });
    } catch (error) {
      this.#set({ error: errorText(error) });
    }
  }

  edit(text: string): void {
    this.text.value = text;
    this.#set({ dirty: true, error: undefined });
    this.#arm();
  }

  flush(): Promise<void> {
    clearTimeout(this.#timer);
    this.#sending ??= this.#send().finally(() => (this.#sending = undefined));
    return this.#sending;
  }

  /** The link is back. */
  resume(): Promise<void> {
    this.#isBehind = true;
    return this.unsaved ? this.flush() : this.load();
  }

  changed(version: number): void {
    this.#newest = Math.max(this.#newest, version);
    if (version > this.state.peek().version && !this.unsaved) void this.load();
  }

  async #send(): Promise<void> {
    for (let sends = 0; sends < sendsInARow; sends++) {
      const { dirty, loaded } = this.state.peek();
      if (!dirty || !loaded) return;
      this.#set({ saving: true });
      try {
        if (this.#isBehind || this.#newest > this.#stored.version) this.#takeIn(await this.calls.get());
        const text = this.text.peek();
        this.#sent = text;
        const saved = await this.calls.save(text, this.#stored.version);
        const { version, updatedBy, updatedAt } = saved;
        this.#stored = saved;
        this.state.value = { loaded, version, updatedBy, updatedAt, dirty: this.text.peek() !== text };
        this.changed(this.#newest);
      } catch (error) {
        this.#isBehind = true;
        if (failedWith(error, 'conflict')) continue;
        return this.#set({ saving: false, error: errorText(error) });
      }
    }
    if (this.unsaved) this.#arm();
  }

  #takeIn(stored: ChatNotes): void {
    this.#isBehind = false;
    if (stored.text !== this.#stored.text && stored.text !== this.#sent)
      this.text.value = mergeEdits(this.#stored.text, this.text.peek(), stored.text);
    this.#stored = stored;
  }

  #arm(): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.flush(), this.delayMs);
  }

  #set(patch: Partial<NotesState>): void {
    this.state.value = { ...this.state.peek(), ...patch };
  }
}
