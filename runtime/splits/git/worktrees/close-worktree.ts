import { existsSync } from 'node:fs';
import { errorText, OstrelError, throwUnavailable } from '../../../../common/errors.ts';
import type { SplitPart } from '../../../../common/records/split.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { isWorkspaceAway } from '../../../storage/workspace/former-places.ts';
import { gitFor } from '../runner/git-for.ts';
import type { GitRunner } from '../runner/git-runner.ts';
import { agentIdentity } from './agent-identity.ts';
import { commitWorktree } from './commit-worktree.ts';
import { commitsAhead, refreshStat } from './count-changes.ts';
import { forgetMissing, isWorkable, removeWorktree, withoutFolder } from './remove-worktree.ts';
import { branchRef } from './repository.ts';
import { changesText, emptyStat, saveWorktreeRecord, type WorktreeRecord, worktreeRecord } from './worktree-record.ts';

interface Closed {
  record: WorktreeRecord;
  /** Why some of the part's work is not on its branch. */
  failure?: string;
  /** Repositories in the folder that can't go onto the branch. */
  leftOut?: string[];
}

/** How the work that is still to be committed gets into the history, and its failure into the log. */
interface Saving {
  message: string;
  agentId: string;
  problem: string;
}

/** Commits and closes the worktree of a part whose run has ended. Its work stays on its branch. */
export async function finishWorktree(services: Services, part: SplitPart): Promise<{ stat?: string }> {
  const open = worktreeRecord(services, part.id);
  if (!open) return {};
  const message = `Split #${part.idx} of ${part.of}: ${part.title}`;
  const saving = { message, agentId: part.agentId, problem: 'split work not committed' };
  const { record, failure, leftOut = [] } = await closeWorktree(services, open, saving);
  if (failure) {
    const reason = failure.replace(/\.$/, '');
    throw new OstrelError('conflict', `its changes stay uncommitted in ${record.rel} (${reason}).`);
  }
  const stays = cutText(leftOut.join(', '), 200);
  const note = stays && `; not on it: ${stays}, a git repository of its own, in ${record.rel}`;
  return { stat: changesText(record.stat) + note };
}

/**
 * Puts what lies in a worktree on its branch and removes its folder, then its branch when that carries nothing.
 * The folder stays when anything in it would be lost.
 */
export async function closeWorktree(services: Services, known: WorktreeRecord, saving?: Saving): Promise<Closed> {
  // With its disk, the work comes back.
  if (isWorkspaceAway(services.paths)) throwUnavailable("the agents' folder is not there. Is its disk connected?");
  const git = gitFor(services);
  return git.serial(known.repo, async () => {
    const record = worktreeRecord(services, known.taskId) ?? known;
    const { state, leftover, branch, createdBy } = record;
    if (state !== 'active' && !(state === 'closed' && leftover)) return { record };

    const message = `Tamsel: unsaved work of "${cutText(branch, 100)}"`;
    const unasked = { message, agentId: createdBy, problem: 'worktree leftovers not committed' };
    const closed = await emptyFolder(services, git, record, saving ?? unasked);
    const kept: WorktreeRecord = { ...closed.record, state: 'closed' };
    const isGone = !kept.leftover;
    const checked = isGone
      ? await guardedAsync(services.log, 'task branch not checked', () => withoutEmptyBranch(git, kept), {
          taskId: known.taskId,
        })
      : kept;
    return { ...closed, record: saveWorktreeRecord(services, checked ?? kept) };
  });
}

async function emptyFolder(
  services: Services,
  git: GitRunner,
  record: WorktreeRecord,
  { message, agentId, problem }: Saving,
): Promise<Closed> {
  const { path, taskId, leftover, unsaved, tip } = record;
  if (!existsSync(path)) {
    await forgetMissing(git, record);
    return { record: withoutFolder(record) };
  }
  // Nobody has worked in it yet, or all the work was committed when its removal began.
  if (!tip || (leftover && !unsaved)) return { record: await removeWorktree(services, git, record) };

  const kept: WorktreeRecord = { ...record, leftover: true, unsaved: true };
  if (!(await isWorkable(git, record))) {
    services.log.warn('worktree folder is no longer a worktree; left as it is', { taskId });
    return { record: kept, failure: 'Git no longer knows this folder as a worktree.' };
  }
  try {
    const { sha, leftOut } = await commitWorktree(git, record, message, agentIdentity(services, agentId));
    const saved: WorktreeRecord = { ...(sha ? withoutFailedMerge(record) : record), state: 'closed' };
    const counted = await refreshStat(services, git, saved);
    if (leftOut.length > 0) return { record: { ...counted, leftover: true, unsaved: true }, leftOut };
    return { record: await removeWorktree(services, git, { ...counted, unsaved: undefined }) };
  } catch (error) {
    services.log.warn(problem, { splitId: taskId, error: errorText(error) });
    return { record: kept, failure: errorText(error) };
  }
}

/** New work makes an earlier conflict out of date. */
function withoutFailedMerge({ merge, ...record }: WorktreeRecord): WorktreeRecord {
  return merge?.sha ? { merge, ...record } : record;
}

/** Deletes the branch when the base has all of it. */
async function withoutEmptyBranch(git: GitRunner, record: WorktreeRecord): Promise<WorktreeRecord> {
  const { repo, branch, stat, merge } = record;
  if (!(await git.hasBranch(repo, branch))) return record;
  if (stat.files === 0 && stat.ahead === 0) {
    const isEmpty = (await commitsAhead(git, repo, branchRef(branch), record)) === 0;
    return isEmpty && (await deleteBranch(git, record)) ? { ...record, stat: emptyStat } : record;
  }
  const isMerged = merge?.sha && (await isInBase(git, record)) && (await deleteBranch(git, record));
  return isMerged ? { ...record, state: 'merged' } : record;
}

export async function isInBase(git: GitRunner, { repo, branch, base }: WorktreeRecord): Promise<boolean> {
  return (await git.probe(repo, ['merge-base', '--is-ancestor', branchRef(branch), branchRef(base)])).code === 0;
}

export async function deleteBranch(git: GitRunner, { repo, branch }: WorktreeRecord): Promise<boolean> {
  return (await git.probe(repo, ['branch', '-D', '--', branch])).code === 0;
}
