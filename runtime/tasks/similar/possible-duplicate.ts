import { humanId } from '../../../common/ids.ts';
import type { Task } from '../../../common/records/task.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { keywordsOf } from '../../../common/text/keywords.ts';
import type { Services } from '../../services.ts';
import type { Database } from '../../storage/database.ts';
import { type WorkOutline, workOutlines } from '../store/work-queries.ts';
import { SimilarWorkIndex } from './similar-work-index.ts';

const leastOverlap = 1 / 3;
const indexes = new WeakMap<Database, SimilarWorkIndex>();

/** An open task of the same owner or quest whose title says much the same as a new one's, of those that may be named. Never a private one. */
export function possibleDuplicate(
  { db }: Services,
  task: Pick<Task, 'id' | 'title' | 'assigneeKind' | 'assigneeId' | 'parentId'>,
  mayName: (id: string) => boolean,
): Pick<Task, 'id' | 'title' | 'assigneeId'> | undefined {
  const open = workOutlines(db).filter((outline) => !isClosedStatus(outline.status) && !outline.private);
  const index = indexes.get(db) ?? new SimilarWorkIndex();
  indexes.set(db, index);
  index.sync(open.map(({ id, rev, title }) => ({ id, version: String(rev), text: () => ({ title }) })));

  const isNear = (other: WorkOutline) =>
    ownerOf(other) === ownerOf(task) || (Boolean(task.parentId) && other.parentId === task.parentId);
  const near = new Map(open.filter((other) => other.id !== task.id && isNear(other)).map((other) => [other.id, other]));
  const isAlike = (id: string) => wordOverlap(near.get(id)?.title ?? '', task.title) >= leastOverlap;
  const [hit] = index.search(task.title, 1, (id) => isAlike(id) && mayName(id));
  const found = hit && near.get(hit.id);
  return found && { id: found.id, title: found.title, assigneeId: ownerOf(found) };
}

/** Nothing for work that nobody has yet. */
function ownerOf({ assigneeKind, assigneeId }: { assigneeKind: string; assigneeId?: string | null }) {
  return assigneeId ?? (assigneeKind === 'human' ? humanId : undefined);
}

function wordOverlap(a: string, b: string): number {
  const words = [...keywordsOf(a), ...keywordsOf(b)];
  const distinct = new Set(words).size;
  return distinct === 0 ? 0 : (words.length - distinct) / distinct;
}
