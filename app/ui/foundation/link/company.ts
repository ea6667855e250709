// One origin can serve another company tomorrow, and some chat ids are the same in all of them. Tokens change
// with every start, so the company is known by what its runtime calls itself.
import { wipeKv } from '../../data/storage/idb-kv.ts';
import { readLocal, writeLocal } from '../../data/storage/local-store.ts';
import { wipeUnwritten } from '../../data/storage/write-ahead.ts';

const key = 'ot.company';

/** Whose lines and drafts this page holds. Another tab may have moved on since. */
let pageCompany = readLocal(key);

/** False for another company: then nothing that waits here may reach it, and the page starts afresh. */
export async function enterCompany(company: string): Promise<boolean> {
  pageCompany ??= company;
  const same = pageCompany === company;
  if (!same) {
    wipeUnwritten();
    await wipeKv().catch(() => {});
    writeLocal('ot.lastChat', undefined);
  }
  writeLocal(key, company);
  if (!same) location.replace(location.pathname);
  return same;
}
