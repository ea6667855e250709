import { expect, onTestFinished, test, vi } from 'vitest';
import { claimStorage } from '../storage/storage-owner.ts';
import { enterCompany } from './enter-company.ts';

/** A database with one unsent line, on a full disk: it can be read, and every write is taken back. */
function fullDisk() {
  const transaction = (_: string, mode: IDBTransactionMode) => {
    const done = { oncomplete: () => {}, onabort: () => {}, error: new Error('The disk is full.'), commit: () => {} };
    queueMicrotask(() => (mode === 'readonly' ? done.oncomplete() : done.onabort()));
    const objectStore = () => ({ clear: () => {}, getAllKeys: () => ({ result: ['chat:1'] }) });
    return Object.assign(done, { objectStore });
  };
  const database = { transaction, close: () => {}, onclose: () => {} };
  const open = () => {
    const request = { result: database, onsuccess: () => {} };
    queueMicrotask(() => request.onsuccess());
    return request;
  };
  return { database, indexedDB: { open } };
}

test('while lines of another company are left in the browser, the page enters none', async () => {
  const { database, indexedDB } = fullDisk();
  const stored: Record<string, string> = { 'ot.company': 'first' };
  const localStorage = {
    getItem: (key: string) => stored[key] ?? null,
    setItem: (key: string, text: string) => void (stored[key] = text),
  };
  for (const [name, value] of Object.entries({ indexedDB, localStorage, IDBKeyRange: { bound: () => ({}) } }))
    vi.stubGlobal(name, value);
  onTestFinished(async () => {
    // Other test files go on in this same page.
    await claimStorage('first', async () => {});
    database.onclose();
    vi.unstubAllGlobals();
  });
  await expect(enterCompany('second')).rejects.toThrow('The disk is full.');
  expect(stored['ot.company']).toBe('nobody');
});
