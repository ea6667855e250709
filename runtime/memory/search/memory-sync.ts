import type { Stats } from 'node:fs';
import { basename } from 'node:path';
import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { memoryBlobsNamespace, scanMemoryBlobs } from '../../media/clean-up/memory-blobs.ts';
import { noteNamedFiles } from '../../media/clean-up/scan-named-files.ts';
import type { Services } from '../../services.ts';
import { isHiddenName, isNotePath } from '../../storage/memory-paths.ts';
import type { DataFolderWatcher } from '../../storage/watcher/data-folder-watcher.ts';
import { forgetLinesUntilNow } from '../companion/forgotten-lines.ts';
import { type MemoryFolder, memoryFolderName } from '../folder/memory-folder.ts';
import { noteItem } from '../folder/note-item.ts';
import { scopeOfPath } from '../folder/scopes.ts';
import { sealOldNotes } from '../folder/seal-old-notes.ts';
import type { MemoryHits } from './memory-hits.ts';
import { memoryKey, noteDoc } from './note-cache.ts';

const mostWritten = 500;

/** Hears of every change of a note, the app's own and the person's, and keeps what is derived from notes in step. */
export class MemorySync {
  #unregister: (() => void) | undefined;
  #scan = Promise.resolve();
  #scanWaits = false;
  readonly #seenTo = new Set<string>();
  /** By path, what the app wrote last, which no search may have read yet. */
  readonly #written = new Map<string, KnowledgeItem>();

  constructor(
    private readonly memory: MemoryFolder,
    private readonly hits: MemoryHits,
    private readonly keepOld: (item: KnowledgeItem) => void,
    private readonly services: Pick<
      Services,
      'db' | 'kv' | 'bus' | 'clock' | 'log' | 'pcs' | 'vectors' | 'subconscious'
    >,
  ) {}

  /** Settles when the stored files that the notes name are known. */
  start(watcher: DataFolderWatcher): Promise<void> {
    this.#unregister ??= watcher.register(memoryFolderName, ({ parts }) => this.outsideChange(parts));
    void guardedAsync(this.services.log, 'memory: older notes not sealed', () =>
      sealOldNotes(this.services, this.memory, (path) => this.changed(path)),
    );
    return this.#scanBlobs();
  }

  stop(): void {
    this.#unregister?.();
    this.#unregister = undefined;
  }

  changed(path: string, status = this.memory.status(path)): void {
    this.hits.changed(path);
    this.noteBlobs(path, status);
    this.#forgetOldMeaning(path);
  }

  removed(path: string): void {
    this.hits.changed(path);
    this.noteBlobs(path);
    if (!isHiddenName(basename(path))) this.forget(path);
  }

  noteBlobs(file: string, status = this.memory.status(file)): void {
    const { db, clock, log } = this.services;
    const note = () =>
      noteNamedFiles(db, memoryBlobsNamespace, file, this.memory.raw(file, undefined, status), clock.now());
    guarded(log, 'memory: the stored files of a memory file were not noted', note, { file });
  }

  forget(file: string): void {
    const { vectors, log } = this.services;
    guarded(log, 'memory: stored meaning not removed', () => vectors.forget(memoryKey(file)), { file });
  }

  /** A notice may come late, so it says only where to look. Without parts, anything may have changed. */
  outsideChange(parts: string[] = []): void {
    if (parts.some((part) => part.startsWith('.'))) return;
    const path = parts.join('/');
    const status = this.memory.status(path);
    if (isNotePath(path)) {
      if (status) this.#changedOutside(path, status);
      else this.#deletedOutside(path);
    } else if (!status?.isFile()) {
      this.hits.changed(path);
      if (path && !status) this.forget(path);
      void this.#scanBlobs();
    }
  }

  /** What the note said before is kept already, here or on the other PC that it came from. */
  seenTo(path: string): void {
    this.#seenTo.add(path);
    this.#written.delete(path);
  }

  wrote(path: string, item: KnowledgeItem): void {
    this.#written.delete(path);
    this.#written.set(path, item);
    const [oldest = path] = this.#written.keys();
    if (this.#written.size > mostWritten) this.#written.delete(oldest);
  }

  #changedOutside(path: string, status: Stats): void {
    const { bus, log } = this.services;
    const old = this.#written.get(path) ?? this.hits.readLast(path);
    this.#written.delete(path);
    if (!this.#seenTo.delete(path) && old) guarded(log, 'memory: an older version not kept', () => this.keepOld(old));
    this.changed(path, status);
    const note = path.split('/').some(isHiddenName) ? undefined : this.memory.read(path);
    if (!note) return;
    bus.emit('knowledge.upserted', noteItem(note));
    // The owner may have to say who hears of it.
    bus.emit('knowledge.sharing', {});
  }

  /** By hand, or on another of the person's PCs. */
  #deletedOutside(path: string): void {
    this.removed(path);
    forgetLinesUntilNow(this.services, scopeOfPath(path));
    this.services.subconscious.forget(() => false);
  }

  /** The text beside a vector would keep words that were erased from the note, for good when no search follows. */
  #forgetOldMeaning(file: string): void {
    const { vectors, log } = this.services;
    const forget = () => {
      const stored = vectors.storedVersion(memoryKey(file));
      const note = stored === undefined ? undefined : this.memory.read(file);
      if (stored !== (note && noteDoc(note).version)) vectors.forget(memoryKey(file));
    };
    guarded(log, 'memory: stored meaning not removed', forget, { file });
  }

  /** One scan at a time; all who ask meanwhile share the next. */
  #scanBlobs(): Promise<void> {
    if (this.#scanWaits) return this.#scan;
    this.#scanWaits = true;
    this.#scan = this.#scan.then(() => {
      this.#scanWaits = false;
      return scanMemoryBlobs(this.services.db, this.memory.root, this.services.clock.now());
    });
    return this.#scan;
  }
}
