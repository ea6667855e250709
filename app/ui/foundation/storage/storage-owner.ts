import { readLocal, writeLocal } from './local-store.ts';

// One origin can serve another company tomorrow, and some chat ids are the same in all of them. So the browser's
// storage is marked with its company, and a page that holds another's lines never writes to it.

const key = 'ot.company';

/** Whose lines and drafts this page holds. Another tab may have moved on since. */
let pageCompany = readLocal(key);
let hasLeft = false;

export function ownsStorage(): boolean {
  pageCompany ??= readLocal(key);
  return !hasLeft && (readLocal(key) ?? pageCompany) === pageCompany;
}

/** False when the page holds another company's data. The storage is then emptied, unless another tab has done it. */
export async function claimStorage(company: string, wipe: () => Promise<void>): Promise<boolean> {
  pageCompany ??= readLocal(key) ?? company;
  hasLeft = pageCompany !== company;
  if ((readLocal(key) ?? pageCompany) !== company) {
    // Until it is empty it is nobody's: no tab writes, and a page that dies here leaves the wipe to the next.
    writeLocal(key, 'nobody');
    await wipe();
  }
  writeLocal(key, company);
  return !hasLeft;
}
