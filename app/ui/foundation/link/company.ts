import { wipeKv } from '../storage/idb-kv.ts';
import type { LocalKey } from '../storage/local-store.ts';
import { localKeys, writeLocal } from '../storage/local-store.ts';
import { claimStorage } from '../storage/storage-owner.ts';

/** What local storage holds of a company, by the beginnings of its keys. */
const companyKeys: LocalKey[] = [
  'ot.unwritten.',
  'ot.draft.',
  'ot.appGrants',
  'ot.presses',
  'ot.lastChat',
  'ot.startNotice',
  'ot.workspace',
];

/**
 * Tokens change with every start, so a company is known by what its runtime calls itself. False for another than
 * the page's: then nothing that waits here may reach it, and the page starts afresh.
 */
export async function enterCompany(company: string): Promise<boolean> {
  const same = await claimStorage(company, async () => {
    for (const key of companyKeys.flatMap(localKeys)) writeLocal(key, undefined);
    await wipeKv().catch(() => {});
  });
  if (!same) location.replace(location.pathname);
  return same;
}
