import type { NumbersLists, OwnNumbers } from '../../../common/records/numbers.ts';
import type { Database } from '../../storage/database.ts';
import { renumberVersions } from '../../sync/records/renumber-versions.ts';
import { noteMovedIds } from '../restamp/follow-moved-ids.ts';
import { joinNumbers } from './join-numbers.ts';
import type { NumberingResult } from './numbering-result.ts';
import { takeNumbers } from './take-numbers.ts';

/** Plain data, so that another thread can do the work. */
export interface ListsMerge {
  lists: NumbersLists;
  /** This PC's place in the company whose numbering it takes over. */
  me?: OwnNumbers;
  /** Theirs stand as they are, and whoever is known here alone makes way. */
  follows?: boolean;
  hasVersions: boolean;
  at: number;
}

/** All that a merge changes in the database, in one transaction. */
export function mergeLists(
  db: Database,
  { lists, me, follows, hasVersions, at }: ListsMerge,
  mayMoveIds: boolean,
): NumberingResult {
  return db.tx(() => {
    const result = me ? joinNumbers(db, lists, me, mayMoveIds) : takeNumbers(db, lists, { mayMoveIds, follows });
    if (hasVersions) renumberVersions(db, result);
    noteMovedIds(db, result.ids, at);
    return result;
  });
}
