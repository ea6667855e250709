import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { isFileId } from '../../../common/ids.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { imageSize } from '../../../machine/files/image-size.ts';
import { readFile } from '../../../machine/files/open-file.ts';
import { sniffBytes } from '../../../machine/files/sniff-mime.ts';
import type { Log } from '../../../machine/log/log.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Database } from '../../storage/database.ts';
import { FileReclaimer } from '../clean-up/file-reclaimer.ts';
import type { TextFolders } from '../clean-up/use-kinds.ts';
import { extractText, maxTextChars } from '../documents/extract-text.ts';
import { decideMime, hasExtractableText } from '../facts/file-types.ts';
import { MediaRepo } from '../media-repo.ts';
import type { Content } from './blobs.ts';
import { Blobs, copyHashing } from './blobs.ts';
import { cleanFileName } from './clean-file-name.ts';
import { maxPathBytes, maxPutBytes, type OpenedBy } from './file-limits.ts';
import { FileRepo } from './file-repo.ts';

const maxRememberedPuts = 2000;

export interface FileStoreOptions {
  db: Database;
  blobs: string;
  clock: Clock;
  log: Log;
  /** The beginning of a PDF or an Office document. */
  documentText(bytes: Buffer, mime: string): Promise<string>;
  /** Fetches an absent blob from the linked PCs. */
  missing?(id: string, by?: OpenedBy): Promise<boolean>;
  readNotes?(): Promise<void>;
  hearLibraries?(): Promise<boolean>;
  isComing?(id: string): boolean;
  /** Hears of every `put`, whether the content is new or not. */
  stored?(file: StoredFile): void;
  /** Hears of every file that is gone. */
  removed?(id: string): void;
  /** Hears which files a record names, whether their bytes are here or not. */
  named?(ids: readonly string[]): void;
  folders: TextFolders;
  graceMs?: number;
  timers?: Timers;
}

/**
 * Every file of the company, once for each content, under its SHA-256 and the first name that it came with. Whoever stores it
 * gets it back under the name that they gave.
 */
export class FileStore {
  readonly reclaimer: FileReclaimer;
  readonly #rows: FileRepo;
  readonly #blobs: Blobs;
  readonly #extracting = new Map<string, Promise<string>>();
  /** The writes under way. Their files cannot be removed. */
  readonly #writing = new Set<Content>();
  readonly #storedAt = new Map<string, number>();
  /** How many want all bytes to stay for now. */
  #keepers = 0;

  constructor(private readonly options: FileStoreOptions) {
    this.#rows = new FileRepo(options.db);
    this.#blobs = new Blobs(options.blobs);
    this.reclaimer = new FileReclaimer({
      ...options,
      tempDir: this.#blobs.partsFolder,
      remove: (id) => this.#keepers === 0 && this.remove(id),
      storedAt: (id) => this.#storedAt.get(id),
    });
  }

  get(id: string): StoredFile | undefined {
    return isFileId(id) ? this.#rows.get(id) : undefined;
  }

  /** All of this name, the oldest first. */
  namesakes(name: string): StoredFile[] {
    return this.#rows.named(name);
  }

  path(id: string): string {
    return this.#blobs.path(id);
  }

  /** The same path, once missing bytes were asked of the linked PCs. They may be missing still. */
  async local(id: string, by?: OpenedBy): Promise<string> {
    const path = this.path(id);
    if (!existsSync(path)) await this.options.missing?.(id, by).catch(() => false);
    return path;
  }

  async put(bytes: Uint8Array, name?: string, mime?: string): Promise<StoredFile> {
    if (bytes.length === 0) throwBadRequest('The file is empty.');
    if (bytes.length > maxPutBytes) throwBadRequest(`Choose a file smaller than ${maxPutBytes / mebibyte} MB.`);
    const content = { id: sha256Hex(bytes), size: bytes.length, head: Buffer.from(bytes.subarray(0, sniffBytes)) };
    return this.#store(content, name, mime, () =>
      this.#blobs.withPart(async (part, commit) => {
        await part.writeFile(bytes);
        await commit(content);
      }),
    );
  }

  async putPath(path: string, mime?: string, name = path): Promise<StoredFile> {
    const stats = await stat(path).catch(() => undefined);
    if (!stats) throw new OstrelError('not_found', 'The file could not be found.');
    if (!stats.isFile()) throwBadRequest('Choose a file, not a folder.');
    if (stats.size === 0) throwBadRequest('The file is empty.');
    if (stats.size > maxPathBytes) throwBadRequest('The file is too large.');
    return this.#blobs.withPart(async (part, commit) => {
      const content = await copyHashing(path, part, maxPathBytes);
      if (content.size === 0) throwBadRequest('The file is empty.');
      return this.#store(content, name, mime, () => commit(content));
    });
  }

  async read(id: string): Promise<Buffer> {
    if (!this.get(id)) throw new OstrelError('not_found', 'This file does not exist.');
    return readFile(await this.local(id)).catch((cause) => {
      throw new OstrelError('not_found', 'The stored file is missing.', { cause });
    });
  }

  /** A document's text, or the transcript that was stored for a recording. */
  async text(id: string, maxChars = maxTextChars): Promise<string | undefined> {
    const file = this.get(id);
    if (!file) return undefined;
    const text = this.#rows.cachedText(id) ?? (hasExtractableText(file.mime) ? await this.#extract(file) : '');
    return firstChars(text, maxChars) || undefined;
  }

  /** No bytes go before the work is done, whatever is deleted meanwhile: a backup has read already which files there are. */
  async keepAll<T>(work: () => Promise<T>): Promise<T> {
    this.#keepers++;
    try {
      return await work();
    } finally {
      this.#keepers--;
    }
  }

  /**
   * False while the file is being stored. Never waits, so that nothing can begin to use it between the decision to remove it
   * and its end.
   */
  remove(id: string): boolean {
    if (!isFileId(id) || [...this.#writing].some((content) => content.id === id)) return false;
    const { db, log, removed } = this.options;
    const forget = () =>
      db.tx(() => {
        const media = new MediaRepo(db);
        const preview = media.previewOf(id);
        media.remove(id);
        this.#rows.remove(id);
        // A message may show the preview by itself.
        if (preview && preview !== id) this.reclaim([preview]);
        if (this.#keepers > 0) this.reclaim([id]);
        db.afterCommit(() => guarded(log, 'copies of a removed file not forgotten', () => removed?.(id), { id }));
      });
    if (this.#keepers > 0) forget();
    else this.#blobs.discard(id, forget);
    this.#storedAt.delete(id);
    return true;
  }

  /** Queues files for deletion once nothing uses them. Whoever drops a reference calls this: nothing else frees them. */
  reclaim(ids: readonly string[], notBefore?: number): void {
    guarded(this.options.log, 'file clean-up not queued', () => this.reclaimer.enqueue(ids, notBefore));
  }

  /** For files that something names: whoever stops to name one need not say so, though it goes sooner when they do. */
  watch(ids: readonly string[]): void {
    if (ids.length === 0) return;
    guarded(this.options.log, 'files not watched', () => {
      this.reclaimer.watch(ids);
      this.options.named?.(ids);
    });
  }

  reconcileOrphans(): void {
    this.reclaimer.reconcile();
  }

  async #store(content: Content, givenName: string | undefined, hint: string | undefined, write: () => Promise<void>) {
    const { id, size, head } = content;
    this.#writing.add(content);
    try {
      if (!(await this.#blobs.has(content))) await write();
      const name = cleanFileName(givenName);
      const mime = decideMime(head, name, hint);
      const now = this.options.clock.now();
      this.#storedAt.delete(id);
      keepNewest(this.#storedAt.set(id, now), maxRememberedPuts);
      const file = this.#rows.insert({ id, name, mime, size, createdAt: now, ...imageSize(head, mime) });
      this.options.stored?.(file);
      return givenName ? { ...file, name } : file;
    } finally {
      this.#writing.delete(content);
    }
  }

  /** One extraction of a file at a time. A failure is not cached. */
  #extract(file: StoredFile): Promise<string> {
    const extraction =
      this.#extracting.get(file.id) ??
      extractText(this, file, this.options)
        .then((text) => {
          this.#rows.setText(file.id, text);
          return text;
        })
        .finally(() => this.#extracting.delete(file.id));
    this.#extracting.set(file.id, extraction);
    return extraction;
  }
}
