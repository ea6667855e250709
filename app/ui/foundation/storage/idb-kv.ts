import { ownsStorage } from './storage-owner.ts';

export interface KeyValueStore {
  get(key: string): Promise<unknown>;
  set(key: string, value: unknown): Promise<unknown>;
  remove(key: string): Promise<unknown>;
  /** In key order. */
  values(prefix: string): Promise<unknown[]>;
}

const databaseName = 'ostrel-pwa';
const storeName = 'kv';

/** Stays open: a page that is closing has the time to commit a write, but not to open the database first. */
let connection: IDBDatabase | undefined;
let opening: Promise<IDBDatabase> | undefined;

/** Null where the browser has no IndexedDB. */
export const idbKv: KeyValueStore | null =
  typeof indexedDB === 'undefined'
    ? null
    : {
        get: async (key) => (await transact('readonly', (store) => store.get(key))).result,
        set: (key, value) => kvWrite((store) => store.put(value, key)),
        remove: (key) => kvWrite((store) => store.delete(key)),
        values: async (prefix) => (await kvEntries(prefix)).map(([, value]) => value),
      };

/** In key order. */
export async function kvEntries(prefix: string): Promise<[string, unknown][]> {
  const range = keysWith(prefix);
  const { keys, values } = await transact('readonly', (store) => ({
    keys: store.getAllKeys(range),
    values: store.getAll(range),
  }));
  return keys.result.map((key, index) => [String(key), values.result[index]]);
}

/** Whether there are records under each prefix. */
export async function kvHolds(...prefixes: string[]): Promise<boolean[]> {
  const found = await transact('readonly', (store) => prefixes.map((prefix) => store.getAllKeys(keysWith(prefix))));
  return found.map(({ result }) => result.length > 0);
}

/** In one transaction: a closing page does not get to a second. No value removes the key. */
export function kvSetAll(entries: readonly (readonly [string, unknown])[]): Promise<void> {
  return kvWrite((store) => entries.map(([key, value]) => (value ? store.put(value, key) : store.delete(key))));
}

/** With them goes the record that lists them. */
export function kvRemoveAll(prefix: string, list?: string): Promise<void> {
  return kvWrite((store) => [list, keysWith(prefix)].map((keys) => keys && store.delete(keys)));
}

export async function wipeKv(): Promise<void> {
  await transact('readwrite', (store) => store.clear());
}

/** Replaces all records by what `change` makes of them, or leaves them when it gives nothing. No other write comes between. */
export async function kvReplaceAll(change: (entries: [string, unknown][]) => [string, unknown][] | undefined) {
  const database = await openedDatabase();
  await new Promise<void>((resolve, reject) => {
    const transaction = database.transaction(storeName, 'readwrite');
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error);
    const store = transaction.objectStore(storeName);
    const keys = store.getAllKeys();
    const values = store.getAll();
    values.onsuccess = () => {
      const changed = change(keys.result.map((key, index) => [String(key), values.result[index]]));
      if (!changed) return;
      store.clear();
      for (const [key, value] of changed) store.put(value, key);
    };
  });
}

/** Fails for a page whose data is no longer what the storage holds, so that nobody takes the record for written. */
async function kvWrite(work: (store: IDBObjectStore) => unknown): Promise<void> {
  await transact('readwrite', (store) => {
    if (!ownsStorage()) throw new Error('The storage is not this page’s any more.');
    work(store);
  });
}

function keysWith(prefix: string): IDBKeyRange {
  return IDBKeyRange.bound(prefix, `${prefix}\uffff`);
}

/** Gives what `work` gave, once its transaction has completed. */
async function transact<T>(mode: IDBTransactionMode, work: (store: IDBObjectStore) => T): Promise<T> {
  const database = await openedDatabase();
  return new Promise((resolve, reject) => {
    const transaction = database.transaction(storeName, mode);
    const requests = work(transaction.objectStore(storeName));
    transaction.oncomplete = () => resolve(requests);
    transaction.onabort = () => reject(transaction.error);
    transaction.commit();
  });
}

async function openedDatabase(): Promise<IDBDatabase> {
  return connection ?? (opening ??= openKvDatabase().finally(() => (opening = undefined)));
}

function openKvDatabase(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(databaseName, 1);
    request.onupgradeneeded = () => request.result.createObjectStore(storeName);
    request.onerror = () => reject(request.error);
    request.onsuccess = () => {
      const database = request.result;
      database.onclose = database.onversionchange = () => {
        database.close();
        connection = undefined;
      };
      resolve((connection = database));
    };
  });
}
