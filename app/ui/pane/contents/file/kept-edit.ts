// What was typed into a file and is not saved yet also lies in the browser's storage, so that it outlasts the window,
// an update and a crash. The page that edits a file holds its lock: no other takes the text for left behind.

import { asObject, asText } from '../../../../../common/json.ts';
import { fnvKey } from '../../../../../common/text/fnv.ts';
import { holdLock } from '../../../foundation/storage/hold-lock.ts';
import { idbKv } from '../../../foundation/storage/idb-kv.ts';
import { type PathPlace, placeKey } from '../path-place.ts';

export interface FileEdit {
  text: string;
  /** The stamp of the version that the text began from. */
  base: string;
}

/** A page that is being reloaded lets go of its locks within that time. */
const longestWaitMs = 500;

export class KeptEdit {
  readonly #key: string;
  #letGo?: () => void;
  #isThere = false;
  #closed = false;

  constructor(place: PathPlace) {
    const name = placeKey(place);
    this.#key = `file-edit:${fnvKey(name)}-${name.length}`;
  }

  /** What an earlier page has left. */
  async find(): Promise<FileEdit | undefined> {
    this.#letGo = await holdLock(this.#key, AbortSignal.timeout(longestWaitMs));
    if (this.#closed) this.close();
    if (!this.#letGo) return undefined;
    const { text, base } = asObject(await idbKv?.get(this.#key));
    this.#isThere = typeof text === 'string';
    return typeof text === 'string' ? { text, base: asText(base) } : undefined;
  }

  /** Fails when the edit is not stored. */
  async put(edit?: FileEdit): Promise<void> {
    if (!edit && !this.#isThere) return;
    if (!this.#letGo || !idbKv) throw new Error('Another page has this file, or nothing can be stored.');
    this.#isThere = true;
    await (edit ? idbKv.set(this.#key, edit) : idbKv.remove(this.#key));
    this.#isThere = edit !== undefined;
  }

  close(): void {
    this.#closed = true;
    this.#letGo?.();
    this.#letGo = undefined;
  }
}
