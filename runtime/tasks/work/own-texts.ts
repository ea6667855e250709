// Which texts of a task the owner typed themselves. An agent may write into any task, also in their name and on another PC, so
// nothing but the very text that they typed counts.
import type { Task } from '../../../common/records/task.ts';
import { isOwnWindowOrDevice } from '../../../common/rpc.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { callerScopeNow } from '../../visibility/caller.ts';

const fields = ['title', 'notes'] as const;

type Worded = Pick<Task, (typeof fields)[number]> & { ledger: Pick<Task['ledger'], 'typed'> };

export function ownTexts(task: Worded): string[] {
  return fields.flatMap((name) => (isTyped(task, name) ? task[name] : []));
}

/** Writes into `task`. What the owner only mends stays whose it was. */
export function noteTyped(task: Worded, before?: Worded): void {
  const scope = callerScopeNow();
  if (!scope || !isOwnWindowOrDevice(scope) || (scope.kind === 'owner' && scope.page)) return;
  const typed = fields.filter((name) => {
    if (!task[name] || task[name] === before?.[name]) return false;
    return !before?.[name] || isTyped(before, name);
  });
  if (typed.length > 0) task.ledger.typed = [...ownTexts(task), ...typed.map((name) => task[name])].map(markOf);
}

function isTyped({ ledger, ...texts }: Worded, name: (typeof fields)[number]): boolean {
  return texts[name] !== '' && ledger.typed?.includes(markOf(texts[name])) === true;
}

function markOf(text: string): string {
  return sha256Hex(text).slice(0, 32);
}
