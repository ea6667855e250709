import { existsSync, lstatSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorText } from '../../../../common/errors.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { samePath } from '../../../../machine/files/path-keys.ts';
import { realPathWithin, resolveRealPath } from '../../../../machine/files/real-path.ts';
import type { Services } from '../../../services.ts';
import type { GitRunner } from '../runner/git-runner.ts';
import { statusEntries } from './count-changes.ts';
import { isWorktree } from './repository.ts';
import { worktreesDir } from './worktree-names.ts';
import { saveWorktreeRecord, type WorktreeRecord } from './worktree-record.ts';

/** Adding and removing one copies or deletes every file of a project. */
export const worktreeTimeoutMs = 5 * minuteMs;

/** Git locks a worktree while it makes it. */
const evenLocked = ['--force', '--force'];

/** Whether git can still work in the folder. A removal that was cut off may have taken its `.git` already. */
export async function isWorkable(git: GitRunner, { repo, path }: WorktreeRecord): Promise<boolean> {
  const hasGit = lstatSync(join(path, '.git'), { throwIfNoEntry: false }) !== undefined;
  return hasGit && (await isWorktree(git, repo, path));
}

/** Removes the folder of a worktree whose work is on its branch. */
export async function removeWorktree(
  services: Services,
  git: GitRunner,
  closing: WorktreeRecord,
): Promise<WorktreeRecord> {
  // Noted first: after a removal that was cut off, the missing files must not pass for the part's own deletions.
  const record = saveWorktreeRecord(services, { ...closing, state: 'closed', leftover: true });
  const { repo, path, taskId, tip } = record;
  if (!(await isWorkable(git, record))) return removeRemnant(services, git, record);

  // Without force git removes no folder that has submodules, nor one that is half gone.
  const isSaved = async () => (await statusEntries(git, path, 'all')).every((entry) => entry.startsWith(' D'));
  const flags = !tip ? evenLocked : (await isSaved()) ? ['--force'] : [];
  const result = await git.run(repo, ['worktree', 'remove', ...flags, path], { timeoutMs: worktreeTimeoutMs });
  if (result.code === 0) return withoutFolder(record);
  services.log.warn('worktree folder not removed', { taskId, error: git.firstLine(result) });
  return record;
}

/** Deletes a folder that git can't remove any more, and lets git forget it. */
export async function removeRemnant(
  { paths, log }: Services,
  git: GitRunner,
  record: WorktreeRecord,
): Promise<WorktreeRecord> {
  const { taskId, path } = record;
  // Not the real path of ".worktrees" itself: an agent could have made it a link.
  const worktrees = worktreesDir(resolveRealPath(paths.workspace));
  const real = resolveRealPath(path);
  if (!realPathWithin(worktrees, real) || samePath(worktrees, real)) {
    log.warn('worktree remnant outside .worktrees left alone', { taskId });
    return record;
  }
  try {
    await rm(real, { recursive: true, force: true, maxRetries: 2 });
  } catch (error) {
    log.warn('worktree remnant not removed', { taskId, error: errorText(error) });
    return record;
  }
  await forgetMissing(git, record);
  return withoutFolder(record);
}

/**
 * Lets git forget a worktree whose folder is gone, or its branch would count as checked out there. `git worktree prune`
 * would also forget the person's own worktrees on a drive that is not plugged in.
 */
export async function forgetMissing(git: GitRunner, { repo, path }: WorktreeRecord): Promise<void> {
  if (existsSync(path) || !(await isWorktree(git, repo, path))) return;
  await git.run(repo, ['worktree', 'remove', ...evenLocked, path]);
}

export function withoutFolder({ leftover: _, unsaved: __, ...record }: WorktreeRecord): WorktreeRecord {
  return record;
}
