import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { errorText } from '../../../common/errors.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { fetchCatalog } from './fetch-catalog.ts';
import type { LibraryEntry } from './library-entry.ts';
import { libraryBaseUrl } from './library-get.ts';
import { LibraryStore } from './library-store.ts';

type SyncResult = { ok: true; rows: number; changed: boolean } | { ok: false; error: string; retryInMs: number };

/** Keeps the copy of the public library's catalogue current. Searches run on it, so their words never leave this PC. */
export class PublicLibrary {
  #store?: LibraryStore;
  #syncing?: Promise<SyncResult>;
  #retry?: NodeJS.Timeout;
  #tries = 0;
  #closed = false;

  constructor(private readonly services: Pick<Services, 'paths' | 'clock' | 'outside'>) {}

  get loaded(): boolean {
    return this.#store !== undefined;
  }

  catalogFileExists(): boolean {
    return existsSync(this.#file);
  }

  /** Answers from the rows that are there; when they are a day old, new ones are fetched in the background. */
  store(): LibraryStore {
    const store = this.#open();
    const isDue = this.services.clock.now() - Number(store.meta('lastSync')) > dayMs;
    if (isDue && !this.#retry && this.#hasAddress) void this.syncNow();
    return store;
  }

  warm(): void {
    if (this.#hasAddress) attempt(() => this.store());
  }

  /** Only an empty catalogue makes its caller wait for a sync. */
  async ensureCatalog(): Promise<{ ok: true } | { ok: false; error: string }> {
    return this.store().count() > 0 ? { ok: true } : this.syncNow();
  }

  async entry(id: string): Promise<LibraryEntry | undefined> {
    const catalog = await this.ensureCatalog();
    if (!catalog.ok) throw new Error(`The library index could not be read (${catalog.error}).`);
    return this.#open().get(id);
  }

  /** Callers during a sync share its result. Never rejects. */
  syncNow(): Promise<SyncResult> {
    this.#syncing ??= this.#sync().finally(() => {
      this.#syncing = undefined;
    });
    return this.#syncing;
  }

  close(): void {
    this.#closed = true;
    this.#stopRetry();
    this.#store?.close();
    this.#store = undefined;
  }

  async #sync(): Promise<SyncResult> {
    const { clock, outside } = this.services;
    this.#stopRetry();
    try {
      const fetched = await fetchCatalog(outside, this.#open().meta('sha256'));
      const store = this.#open();
      if (fetched) store.replaceRows(fetched.entries, fetched.sha256);
      store.setMeta('lastSync', String(clock.now()));
      this.#tries = 0;
      return { ok: true, rows: store.count(), changed: fetched !== undefined };
    } catch (error) {
      const retryInMs = backoffDelay(++this.#tries, backoffTable.work);
      if (!this.#closed && this.#hasAddress) this.#retry = setTimeout(() => void this.syncNow(), retryInMs).unref();
      return { ok: false, error: errorText(error), retryInMs };
    }
  }

  #stopRetry(): void {
    clearTimeout(this.#retry);
    this.#retry = undefined;
  }

  #open(): LibraryStore {
    if (this.#closed) throw new Error('the app is closing');
    this.#store ??= new LibraryStore(this.#file);
    return this.#store;
  }

  get #hasAddress(): boolean {
    return libraryBaseUrl(this.services.outside) !== undefined;
  }

  get #file(): string {
    return join(this.services.paths.data, 'library', 'catalog.sqlite');
  }
}
