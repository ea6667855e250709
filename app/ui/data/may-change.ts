import { type Deed, fateOnMembersPc, isWrittenForOthers } from '../../../common/methods/changing-methods.ts';
import type { Method } from '../../../common/methods/methods.ts';
import { type SharedPath, sayOfMember } from '../../../common/records/shared-columns.ts';
import type { MenuItem, MenuSection } from '../controls/menus/menu-sections.ts';
import { isAllowed } from '../foundation/link/session.ts';
import type { Owned } from './owned.ts';
import { takesPart } from './taking-part.ts';

/** Whether the person may do that here with the record. Whatever a page offers to do with one asks this. */
export function mayCall(record: Owned, deed: Deed): boolean {
  const [method = '', path] = deed.split(' ');
  if (!isAllowed(method as Method)) return false;
  const hasEnded = !takesPart(record);
  if (hasEnded && isWrittenForOthers(method)) return false;
  // What this PC has of such a chat is all there is for its person, who may throw it away.
  if (!record.ofCompany || (hasEnded && method === 'chats.delete')) return true;
  if (!path) return fateOnMembersPc(method) !== 'never';
  const say =
    method === 'chats.update'
      ? sayOfMember('conversations', path as SharedPath<'conversations'>)
      : sayOfMember('tasks', path as SharedPath<'tasks'>);
  return say !== 'company';
}

declare const asked: unique symbol;

/** Only `offer` makes one. */
export interface RecordItem extends MenuItem {
  [asked]: true;
}

/** The menu of a record: each of its items says what it does with that, and stands there only where the person may. */
export type RecordMenu = (MenuSection & { items: RecordItem[] })[];

/** "reads" is for what leaves the record as it is: leads there, or copies from it. */
export function offer(record: Owned, deed: Deed | 'reads', item: MenuItem): RecordItem | false {
  return (deed === 'reads' || mayCall(record, deed)) && (item as RecordItem);
}
