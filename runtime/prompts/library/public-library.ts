import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import { attempt } from '../../../common/attempt.ts';
import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { errorText, systemErrorCode } from '../../../common/errors.ts';
import { asNumber, asObject, asObjects, asText, type JsonObject, tryParseJson } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { dayMs, minuteMs } from '../../../common/time/durations.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import type { Outside } from '../../outside/outside.ts';
import type { Services } from '../../services.ts';
import { type LibraryEntry, readLibraryEntry } from './library-entry.ts';
import { catalogUrl, libraryBaseUrl, libraryGet, requireLibraryBaseUrl } from './library-get.ts';
import { LibraryStore } from './library-store.ts';

const maxPackedBytes = 16 * mebibyte;
const maxUnpackedBytes = 64 * mebibyte;
const tooLarge = 'the catalogue is too large';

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
    const isDue = Math.abs(this.services.clock.now() - Number(store.meta('lastSync'))) > dayMs;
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

/** Nothing when the published catalogue is the one stored: then only its small meta file was fetched. */
async function fetchCatalog(
  outside: Outside,
  storedHash: string,
): Promise<{ sha256: string; entries: LibraryEntry[] } | undefined> {
  const metaBytes = await libraryGet(`${requireLibraryBaseUrl(outside)}catalog-meta.json`, 4096);
  const meta = parseObject(metaBytes, 'catalog-meta.json');
  const [sha256, bytes] = [asText(meta.sha256), asNumber(meta.bytes) ?? 0];
  if (meta.v !== 1 || !/^[0-9a-f]{64}$/.test(sha256) || !Number.isInteger(bytes) || bytes <= 0) {
    throw new Error('catalog-meta.json is not of format 1');
  }
  if (bytes > maxPackedBytes) throw new Error(tooLarge);
  if (sha256 === storedHash) return undefined;

  const packed = await libraryGet(catalogUrl(outside), maxPackedBytes, minuteMs);
  if (sha256Hex(packed) !== sha256) throw new Error('the catalogue does not match its meta (it is being replaced)');
  const unpacked = await promisify(gunzip)(packed, { maxOutputLength: maxUnpackedBytes }).catch((error) => {
    throw new Error(systemErrorCode(error) === 'ERR_BUFFER_TOO_LARGE' ? tooLarge : 'the catalogue is no gzip');
  });
  const { v, entries } = parseObject(unpacked, 'the catalogue');
  if (v !== 1 || !Array.isArray(entries)) throw new Error('the catalogue is not of format 1');
  return { sha256, entries: asObjects(entries).flatMap((entry) => readLibraryEntry(entry) ?? []) };
}

function parseObject(bytes: Buffer, what: string): JsonObject {
  const value = tryParseJson(bytes.toString());
  if (value === undefined) throw new Error(`${what} is no JSON`);
  return asObject(value);
}
