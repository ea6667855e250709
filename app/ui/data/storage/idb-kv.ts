export interface KeyValueStore {
  get(key: string): Promise<unknown>;
  set(key: string, value: unknown): Promise<unknown>;
  remove(key: string): Promise<unknown>;
  /** In key order. */
  values(prefix: string): Promise<unknown[]>;
}

const databaseName = 'ostrel-pwa';
const storeName = 'kv';
let wiped = false;

/** Null where the browser has no IndexedDB. */
export const idbKv: KeyValueStore | null =
  typeof indexedDB === 'undefined'
    ? null
    : {
        get: (key) => transact('readonly', (store) => store.get(key)),
        set: async (key, value) => wiped || transact('readwrite', (store) => store.put(value, key)),
        remove: (key) => transact('readwrite', (store) => store.delete(key)),
        values: (prefix) => transact('readonly', (store) => store.getAll(IDBKeyRange.bound(prefix, `${prefix}\uffff`))),
      };

/** Empties the store, and keeps this page from writing to it again. */
export async function wipeKv(): Promise<void> {
  wiped = true;
  await transact('readwrite', (store) => store.clear());
}

/** One transaction on a connection of its own, so that nothing stays open between two operations. */
async function transact<T>(mode: IDBTransactionMode, work: (store: IDBObjectStore) => IDBRequest<T>): Promise<T> {
  const database = await openKvDatabase();
  try {
    return await new Promise((resolve, reject) => {
      const transaction = database.transaction(storeName, mode);
      const request = work(transaction.objectStore(storeName));
      transaction.oncomplete = () => resolve(request.result);
      transaction.onabort = () => reject(transaction.error);
    });
  } finally {
    database.close();
  }
}

function openKvDatabase(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(databaseName, 1);
    request.onupgradeneeded = () => request.result.createObjectStore(storeName);
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}
