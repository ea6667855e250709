import { attempt } from '../../../../common/attempt.ts';
import { type LocalKey, readLocal, writeLocal } from './local-store.ts';

// One origin can serve another company tomorrow, and some chat ids are the same in all of them. So the browser's
// storage is marked with its company, and a page that holds another's lines never writes to it. Ids can change within
// a company too: a second mark names the move of ids up to which the storage has followed.

const key = 'ot.company';
export const followedKey: LocalKey = 'ot.followed';
/** What is typed in one tab lies in its session storage, which outlasts its page and has marks of its own. */
export const typedPrefix = 'ot.typed.';
/** Its copies in local storage, by page. */
export const typedCopies = 'ot.kept.';

/** Whose lines and drafts this page holds. Another tab may have moved on since. */
let pageCompany = readLocal(key);
let hasLeft = false;
/** The last move of ids that this page's data knows. */
let pageMove = readLocal(followedKey);

export function ownsStorage(): boolean {
  return isOfPagesCompany() && (readLocal(followedKey) ?? pageMove) === pageMove;
}

export function isOfPagesCompany(): boolean {
  pageCompany ??= readLocal(key);
  return !hasLeft && (readLocal(key) ?? pageCompany) === pageCompany;
}

/** The person was removed. What their page still holds in memory is not written any more. */
export function leaveStorage(): void {
  hasLeft = true;
}

/** Empty before the first move. */
export function lastMoveOfPage(): string {
  return pageMove ?? '';
}

/** Marks the storage with the last move of ids. False when the page holds ids from before it. */
export function claimIds(lastMove: string): boolean {
  // A page that was never told of any has met no runtime either.
  pageMove ??= lastMove;
  writeLocal(followedKey, lastMove);
  return pageMove === lastMove;
}

/** False when the page holds another company's data. The storage is then emptied, unless another tab has done it. */
export async function claimStorage(company: string, wipe: () => Promise<void>): Promise<boolean> {
  const ofTab = attempt(() => sessionStorage.getItem(key)) ?? company;
  pageCompany ??= readLocal(key) ?? company;
  hasLeft = pageCompany !== company;
  if ((readLocal(key) ?? pageCompany) !== company) {
    // Until it is empty it is nobody's: no tab writes, and a page that dies here leaves the wipe to the next.
    writeLocal(key, 'nobody');
    await wipe();
  }
  writeLocal(key, company);
  attempt(() => {
    if (ofTab !== company) sessionStorage.clear();
    sessionStorage.setItem(key, company);
  });
  return !hasLeft && ofTab === company;
}
