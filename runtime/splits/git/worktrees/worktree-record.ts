import { isPlainObject } from '../../../../common/json.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';

const namespace = 'split_worktrees';

export const worktreeLimits = {
  /** Open worktrees. */
  perRepo: 8,
  total: 20,
  /** Conflicting paths kept after a merge. */
  viewNames: 50,
  /** Changed paths kept. */
  storedNames: 200,
  commitMessage: 2000,
  branchSlug: 24,
} as const;

export type WorktreeLimits = { [Name in 'perRepo' | 'total']: number };

/** What a branch changes against its base. */
export interface WorktreeStat {
  files: number;
  added: number;
  removed: number;
  /** Commits that the base does not have. */
  ahead: number;
  /** Some of it was not committed when it was counted. */
  dirty: boolean;
  names: string[];
  at: number;
}

/** The worktree of one part, kept under the part's id; it stays as the part's history. */
export interface WorktreeRecord {
  v: 1;
  taskId: string;
  /** The repository's main worktree. */
  repo: string;
  repoName: string;
  path: string;
  /** `path` as seen from the workspace. */
  rel: string;
  branch: string;
  /** The branch that the part started from, and goes back into. */
  base: string;
  baseSha: string;
  state: 'active' | 'closed' | 'merged' | 'discarded';
  createdBy: string;
  createdAt: number;
  updatedAt: number;
  stat: WorktreeStat;
  /** The commit that `stat` was counted at. Absent until the folder is complete. */
  tip?: string;
  split: { groupId: string; into: string };
  /** The folder should be gone, and is still there. */
  leftover?: true;
  /** The folder holds work that is on no branch: only a discard may delete it. */
  unsaved?: true;
  merge?: { at: number; sha?: string; conflicts?: string[]; error?: string };
}

export const emptyStat: WorktreeStat = { files: 0, added: 0, removed: 0, ahead: 0, dirty: false, names: [], at: 0 };

export function worktreeRecord({ kv }: Services, splitId: string): WorktreeRecord | undefined {
  const value = kv.get(namespace, splitId);
  return isRecord(value) ? value : undefined;
}

export function worktreeRecords({ kv }: Pick<Services, 'kv'>): WorktreeRecord[] {
  return kv.list(namespace).flatMap(({ value }) => (isRecord(value) ? value : []));
}

export function saveWorktreeRecord({ kv, clock }: Services, record: WorktreeRecord): WorktreeRecord {
  const saved = { ...record, updatedAt: clock.now() };
  kv.set(namespace, saved.taskId, saved, saved.updatedAt);
  return saved;
}

function isRecord(value: unknown): value is WorktreeRecord {
  if (!isPlainObject(value) || value.v !== 1 || !value.stat || !value.split) return false;
  return ['taskId', 'repo', 'path', 'branch', 'base', 'state'].every((field) => typeof value[field] === 'string');
}

export function changesText({ files, ahead, added, removed }: WorktreeStat): string {
  return files || ahead ? `${countOf(files, 'file')} +${added} −${removed}` : 'no changes';
}
