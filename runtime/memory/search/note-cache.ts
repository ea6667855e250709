import { batchesOf } from '../../../common/batches.ts';
import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { Services } from '../../services.ts';
import { isHiddenName, isNotePath } from '../../storage/memory-paths.ts';
import { SimilarWorkIndex } from '../../tasks/similar/similar-work-index.ts';
import { maxNotesRead } from '../folder/list-notes.ts';
import { type MemoryFolder, memoryFolderName } from '../folder/memory-folder.ts';
import type { MemoryNote } from '../folder/note-file.ts';
import type { NoteFile, NoteTimes } from '../folder/note-files.ts';
import { fileBatch, newestFileFirst, withTimes } from '../folder/note-files.ts';
import { noteItem } from '../folder/note-item.ts';
import type { MeaningDoc } from '../vectors/meaning-doc.ts';
import { meaningDoc, noteDocText } from '../vectors/meaning-doc.ts';
import { spacedWords } from '../words/text-similarity.ts';

export interface CachedNote {
  path: string;
  mtime: number;
  item: KnowledgeItem;
  /** Title and text as `spacedWords`, to find a code in. */
  words: string;
  doc: MeaningDoc;
}

/** Up to here, looking at every file is cheap enough for each search. */
const fewFiles = 200;
/** A system may drop notices, so a large folder is looked at now and then all the same. */
const lookAgainMs = minuteMs;

export function memoryKey(path: string): string {
  return `${memoryFolderName}/${path}`;
}

export function noteDoc({ path, title, description, text }: MemoryNote): MeaningDoc {
  return meaningDoc(memoryKey(path), memoryKey(path), noteDocText(title, description, text));
}

/**
 * The newest notes, parsed and indexed by their words. It fills at its first use, in slices. In a large folder
 * that is watched, only the files that changed are looked at.
 */
export class NoteCache {
  /** By path. */
  readonly notes = new Map<string, CachedNote>();
  #index: SimilarWorkIndex | undefined;
  #files: NoteFile[] = [];
  #times?: Map<string, number>;
  readonly #changed = new Set<string>();
  /** When every file was last looked at; nothing once anything may have changed. */
  #lookedAt: number | undefined;
  #queue: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly memory: MemoryFolder,
    private readonly services: Pick<Services, 'clock' | 'rootWatcher'>,
  ) {}

  /** Its ids are the notes' paths. */
  get index(): SimilarWorkIndex {
    this.#index ??= new SimilarWorkIndex();
    return this.#index;
  }

  /** Of the whole folder. */
  get times(): NoteTimes {
    this.#times ??= new Map(this.#files.map(({ rel, mtime }) => [rel, mtime]));
    return this.#times;
  }

  /** The path of a note or a folder; the empty one for anything at all. */
  changed(path: string): void {
    if (path.split('/').some(isHiddenName)) return;
    if (!isNotePath(path)) this.#lookedAt = undefined;
    else this.#changed.add(path);
    // A search that is under way must neither show a forgotten note nor store its text anew.
    if (this.notes.has(path) && this.#isGone(path)) this.#replace([path], []);
  }

  async refresh(): Promise<void> {
    const { clock, rootWatcher } = this.services;
    // The notice of an edit that has just ended comes with the event loop's next poll, which lies between two turns.
    await nextRound();
    await nextRound();
    await rootWatcher.flush(memoryFolderName);
    await this.#inTurn(() => {
      const isFollowed = this.#lookedAt !== undefined && rootWatcher.watches(memoryFolderName);
      return isFollowed && this.#files.length > fewFiles ? this.#lookAtChanged() : this.#lookAtAll();
    });
    if (Math.abs(clock.now() - (this.#lookedAt ?? clock.now())) < lookAgainMs) return;
    this.#lookedAt = clock.now();
    void this.#inTurn(() => this.#lookAtAll());
  }

  #inTurn(work: () => Promise<void>): Promise<void> {
    const done = this.#queue.then(work);
    this.#queue = done.catch(() => (this.#lookedAt = undefined));
    return done;
  }

  async #lookAtAll(): Promise<void> {
    const changed = this.#takeChanged();
    this.#lookedAt = this.services.clock.now();
    await this.#load(await this.memory.filesAsync(['']), changed);
  }

  async #lookAtChanged(): Promise<void> {
    if (this.#changed.size === 0) return;
    if (this.#changed.size > fewFiles) return this.#lookAtAll();
    const changed = this.#takeChanged();
    const others = this.#files.filter(({ rel }) => !changed.has(rel));
    await this.#load([...withTimes(this.memory, [...changed]), ...others].sort(newestFileFirst), changed);
  }

  #isGone(path: string): boolean {
    return this.#changed.has(path) && !this.memory.exists(path);
  }

  #takeChanged(): Set<string> {
    const changed = new Set(this.#changed);
    this.#changed.clear();
    return changed;
  }

  async #load(files: NoteFile[], changed: Set<string>): Promise<void> {
    this.#files = files;
    this.#times = undefined;
    const newest = files.slice(0, maxNotesRead);
    const kept = new Set(newest.map(({ rel }) => rel));
    const gone = [...this.notes.keys()].filter((path) => !kept.has(path));
    for (const batch of batchesOf(gone, fileBatch)) {
      this.#replace(batch, []);
      await nextRound();
    }
    const stale = newest.filter(({ rel, mtime }) => changed.has(rel) || this.notes.get(rel)?.mtime !== mtime);
    for (const batch of batchesOf(stale, fileBatch)) {
      const notes = await Promise.all(batch.map((file) => this.#read(file)));
      this.#replace(
        batch.map(({ rel }) => rel),
        notes.flat().filter(({ path }) => !this.#isGone(path)),
      );
    }
  }

  async #read({ rel: path, mtime }: NoteFile): Promise<CachedNote[]> {
    const note = await this.memory.readAsync(path);
    if (!note) return [];
    return [
      { path, mtime, item: noteItem(note), words: spacedWords(`${note.title} ${note.text}`), doc: noteDoc(note) },
    ];
  }

  #replace(paths: string[], notes: CachedNote[]): void {
    for (const path of paths) this.notes.delete(path);
    for (const note of notes) this.notes.set(note.path, note);
    this.index.replace(
      paths,
      notes.map(({ path, item }) => ({
        id: path,
        version: sha256Hex([item.title, item.description, item.body].join('\0')),
        text: () => item,
      })),
    );
  }
}
