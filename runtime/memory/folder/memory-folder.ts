import { type Dirent, lstatSync, mkdirSync, readdirSync, renameSync, rmSync, utimesSync } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError, systemErrorCode, throwBadRequest } from '../../../common/errors.ts';
import { trimmed } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { parseFrontMatter } from '../../../common/text/front-matter.ts';
import { foldForMatch } from '../../../common/text/keywords.ts';
import { readFileSync, writeFileSync } from '../../../machine/files/open-file.ts';
import type { ReadResult } from '../../../machine/files/read-text-file.ts';
import { readTextFile, readTextFileAsync } from '../../../machine/files/read-text-file.ts';
import { pathWithin } from '../../../machine/files/real-path.ts';
import type { OwnWrites } from '../../../machine/files/write-file-atomic.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { checkedPath, isNotePath, maxNoteBytes, noteSlug, pathIn, refusePlace } from '../../storage/memory-paths.ts';
import { isThoughtsPath } from '../thoughts.ts';
import { browseFolder, type FilePart, type FolderView } from './browse-folder.ts';
import type { MemoryNote } from './note-file.ts';
import { noteText, parseNote } from './note-file.ts';
import type { NoteFile, NoteTimes } from './note-files.ts';
import { noteFiles, noteFilesAsync } from './note-files.ts';
import { fromBeforeSeals, hasSeal, isSealed, isSigned, sealed, sealFor, writtenPastApp } from './note-seal.ts';

export const memoryFolderName = 'memory';

const noteLimits = { maxBytes: maxNoteBytes };
const descriptionFile = '_folder.md';
const maxDescriptionBytes = 65_536;
const maxDescriptionChars = 400;
const maxFilesOfTitle = 999;

/**
 * The one way to the files of the memory folder. Its paths come from `rel`, `fileRel` or its own listings.
 * What lies behind a link out of the folder is not there for reading, and is refused for writing.
 */
export class MemoryFolder {
  constructor(
    readonly root: string,
    private readonly writes?: OwnWrites,
    /** Whether a note with this seal was there before the app sealed any. */
    private readonly isOld: (seal: string) => boolean = () => false,
  ) {}

  rel(text: string): string {
    return checkedPath(this.root, text);
  }

  fileRel(text: string): string {
    const path = this.rel(text) || throwBadRequest('Name a file in the memory folder.');
    return isNotePath(path) ? path : `${path}.md`;
  }

  abs(path: string): string {
    return join(this.root, path);
  }

  /** Whether the folder really lies in the memory folder, wherever links lead. */
  holds(folder: string): boolean {
    return this.#isStraight(folder) || pathWithin(this.root, this.abs(folder));
  }

  /** Without a link on the way, the folder lies where it says: that is quicker to see than where a path leads. */
  #isStraight(folder: string): boolean {
    for (let path = this.abs(folder); path !== this.root; path = dirname(path)) {
      const status = attempt(() => lstatSync(path, { throwIfNoEntry: false }));
      if (!status?.isDirectory() || path === dirname(path)) return false;
    }
    return true;
  }

  /** Of the entry itself, also when it is a link. */
  status(path: string) {
    return this.holds(dirname(path)) ? attempt(() => lstatSync(this.abs(path), { throwIfNoEntry: false })) : undefined;
  }

  exists(path: string): boolean {
    return this.status(path) !== undefined;
  }

  raw(path: string, limits = noteLimits, status = this.status(path)): string | undefined {
    return status && textOf(readTextFile(this.abs(path), limits, status));
  }

  read(path: string): MemoryNote | undefined {
    const status = this.status(path);
    const text = status && textOf(readTextFile(this.abs(path), noteLimits, status));
    return status && text !== undefined ? this.#noteIn(path, text, status.mtimeMs) : undefined;
  }

  async readAsync(path: string): Promise<MemoryNote | undefined> {
    const status = this.holds(dirname(path)) ? await lstat(this.abs(path)).catch(() => undefined) : undefined;
    const text = status && textOf(await readTextFileAsync(this.abs(path), noteLimits));
    return status && text !== undefined ? this.#noteIn(path, text, status.mtimeMs) : undefined;
  }

  write(path: string, note: Omit<MemoryNote, 'path'>): void {
    const [file, text, time] = [this.#writable(path), sealed(noteText(note)), new Date(note.updated)];
    // Such a file would never be read again.
    if (text.includes('\0') || Buffer.byteLength(text) > maxNoteBytes) {
      throwBadRequest('A memory file holds plain text of at most 4 MiB.');
    }
    writeFileAtomic(file, text, this.writes);
    attempt(() => utimesSync(file, time, time));
  }

  /** Seals a note from before there were seals. Gives whether there was such a note. */
  sealOld(path: string): boolean {
    const [status, text] = [this.status(path), this.raw(path)];
    if (!status || text === undefined || hasSeal(text)) return false;
    this.write(path, fromBeforeSeals(parseNote(path, text, status.mtimeMs)));
    return true;
  }

  /** Nobody but the app has written there, or nobody yet. */
  isOwn(path: string): boolean {
    const text = this.raw(path);
    return text === undefined || isSealed(text) || (this.isOld(sealFor(text)) && isSigned(parseNote(path, text, 0)));
  }

  remove(path: string): void {
    if (!this.exists(path)) return;
    rmSync(this.abs(path), { force: true });
    this.writes?.wrote(this.abs(path));
  }

  move(from: string, to: string): void {
    const [source, target] = [this.#writable(from), this.#writable(to)];
    mkdirSync(dirname(target), { recursive: true, mode: 0o700 });
    renameSync(source, target);
    this.writes?.wrote(source);
    this.writes?.wrote(
      target,
      attempt(() => readFileSync(target, 'utf8')),
    );
  }

  /** The note of this title in the folder, or a free name for it. With `match`, a note counts only with that text. */
  slot(folder: string, title: string, match?: string): string {
    return this.slotWhere(folder, title, ({ text }) => match === undefined || text === match.trim());
  }

  /** The first note of this title that passes the test, or a free name for one. */
  slotWhere(folder: string, title: string, test: (note: MemoryNote) => boolean): string {
    const [slug, folded] = [noteSlug(title), foldForMatch(title)];
    for (let n = 1; n <= maxFilesOfTitle; n++) {
      const path = pathIn(folder, n === 1 ? `${slug}.md` : `${slug}-${n}.md`);
      if (isThoughtsPath(path)) continue;
      const note = this.read(path);
      if ((note && foldForMatch(note.title) === folded && test(note)) || !this.exists(path)) return path;
    }
    throw new OstrelError('conflict', 'Too many memory files with this title in this folder.');
  }

  /** A name that no file has yet, whatever those are called that are there. */
  freeSlot(folder: string, title: string): string {
    // No note's text is empty.
    return this.slot(folder, title, '');
  }

  entries(folder: string): Dirent[] {
    return (this.holds(folder) && attempt(() => readdirSync(this.abs(folder), { withFileTypes: true }))) || [];
  }

  files(folders: readonly string[], limit?: number): NoteFile[] {
    return noteFiles(this, folders, limit);
  }

  filesAsync(folders: readonly string[], limit?: number): Promise<NoteFile[]> {
    return noteFilesAsync(this, folders, limit);
  }

  browse(folder: string, mask?: (text: string) => string, part?: FilePart, times?: NoteTimes): FolderView {
    return browseFolder(this, folder, mask, part, times);
  }

  description(folder: string, mask = (text: string) => text): string | undefined {
    const { data, body } = parseFrontMatter(
      this.raw(pathIn(folder, descriptionFile), { maxBytes: maxDescriptionBytes }) ?? '',
    );
    return firstChars(mask(trimmed(data.description) || body), maxDescriptionChars) || undefined;
  }

  /** A description that is there stays. */
  describe(folder: string, text: string): void {
    const [file, content] = [this.#writable(pathIn(folder, descriptionFile)), `${text.trim()}\n`];
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    try {
      writeFileSync(file, content, { flag: 'wx', mode: 0o600 });
      this.writes?.wrote(file, content);
    } catch (error) {
      if (systemErrorCode(error) !== 'EEXIST') throw error;
    }
  }

  #noteIn(path: string, text: string, fileTimeMs: number): MemoryNote {
    const note = parseNote(path, text, fileTimeMs);
    if (isSealed(text)) return note;
    return this.isOld(sealFor(text)) ? fromBeforeSeals(note) : writtenPastApp(note);
  }

  #writable(path: string): string {
    return this.holds(dirname(path)) ? this.abs(path) : refusePlace(path);
  }
}

function textOf(result: ReadResult): string | undefined {
  return result.kind === 'ok' ? result.text : undefined;
}
