import { attempt } from '../../../../common/attempt.ts';
import { kvHolds, wipeKv } from '../storage/idb-kv.ts';
import type { LocalKey } from '../storage/local-store.ts';
import { localKeys, writeLocal } from '../storage/local-store.ts';
import { claimStorage, followedKey, leaveStorage, typedCopies } from '../storage/storage-owner.ts';
import { strandedKey } from '../storage/stranded.ts';
import { unwrittenPrefix } from '../storage/write-ahead.ts';
import type { Link, RpcClient } from './rpc-client.ts';
import { failedWith } from './rpc-error.ts';

/** By the beginnings of their keys: what local storage keeps about chats, tasks and agents. */
const keysWithIds: LocalKey[] = [
  'ot.draft.',
  typedCopies,
  'ot.appGrants',
  'ot.presses',
  'ot.lastChat',
  'ot.startNotice',
  'ot.workspace',
  'ot.chatTree',
  'ot.teamExpanded',
];
/** All that it holds of a company. */
const companyKeys: LocalKey[] = ['ot.pageState.', 'ot.zone', unwrittenPrefix, followedKey, strandedKey, ...keysWithIds];

/**
 * Tokens change with every start, so a company is known by what its runtime calls itself. False for another than
 * the page's: then nothing that waits here may reach it, and the page starts afresh.
 */
export async function enterCompany(company: string): Promise<boolean> {
  const same = await claimStorage(company, emptyStorage);
  if (!same) location.replace(location.pathname);
  return same;
}

/** The person was removed: the next one at this browser may join the same company, and finds nothing of theirs. */
export function forgetPerson(): Promise<void> {
  leaveStorage();
  return emptyStorage().catch(() => {});
}

/** Of all that it holds of a company, unsent texts included. Fails while some are left: they would go out in the next one. */
async function emptyStorage(): Promise<void> {
  for (const key of companyKeys.flatMap(localKeys)) writeLocal(key, undefined);
  attempt(() => sessionStorage.clear());
  await wipeKv().catch(async (error) => {
    // What cannot be read is not sent either.
    const [isLeft] = await kvHolds('').catch(() => []);
    if (isLeft) throw error;
  });
}

/**
 * Asked on every new link before it carries anything else: ids may have changed while the page was away. One that
 * still holds former ids starts afresh, with what was typed in it.
 */
export async function followIds(client: RpcClient, link: Link): Promise<void> {
  const [{ followMoves }, moves] = await Promise.all([
    // It comes while the runtime answers, and weighs on no first screen.
    import('../storage/follow-moves.ts'),
    client.callOver(link, 'system.idMoves').catch((error) => {
      if (!failedWith(error, 'not_found')) throw error;
      // A runtime that is older than the page keeps none.
    }),
  ]);
  if (!moves || (await followMoves(moves, keysWithIds))) return;
  location.reload();
  throw new Error('ids have changed');
}
