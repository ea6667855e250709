import { existsSync } from 'node:fs';
import { OstrelError } from '../../../../common/errors.ts';
import type { SplitPart } from '../../../../common/records/split.ts';
import { cleanLine, cutText } from '../../../../common/text/cut-text.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import type { Services } from '../../../services.ts';
import type { SplitMergeOutcome, SplitWorktrees } from '../../split-worktrees.ts';
import { gitFor } from '../runner/git-for.ts';
import type { GitRunner } from '../runner/git-runner.ts';
import type { GitResult } from '../runner/run-process.ts';
import { agentIdentity } from './agent-identity.ts';
import { closeWorktree, deleteBranch, finishWorktree, isInBase } from './close-worktree.ts';
import { conflictingPaths } from './commit-worktree.ts';
import { refreshStat, statusEntries } from './count-changes.ts';
import { checkOverwritten, checkTarget, mergedCommit, refuse, worktreeToMerge } from './merge-checks.ts';
import { canIsolate, openWorktree } from './open-worktree.ts';
import { forgetMissing, isWorkable, removeRemnant, withoutFolder, worktreeTimeoutMs } from './remove-worktree.ts';
import { branchRef } from './repository.ts';
import { sweepWorktrees } from './sweep-worktrees.ts';
import { saveWorktreeRecord, type WorktreeRecord, worktreeLimits, worktreeRecord } from './worktree-record.ts';

export const splitWorktrees: SplitWorktrees = {
  canIsolate,
  open: openWorktree,
  finish: finishWorktree,
  merge: mergeWorktree,
  sweep: sweepWorktrees,
};

/** Takes the branch of an ended part into the folder that the part started from, or throws it away. */
async function mergeWorktree(
  services: Services,
  part: SplitPart,
  action: 'merge' | 'discard',
  agentId: string,
): Promise<SplitMergeOutcome> {
  const record = worktreeToMerge(services, part, action);
  if (action === 'discard') return discardWorktree(services, part, record);
  const { failure, record: closed } = await closeWorktree(services, record);
  if (failure) {
    const where = `Part #${part.idx} has changes in ${closed.rel} that are not on ${closed.branch}`;
    refuse(`${where}: I put that right there, then merge. ${failure}`);
  }
  const git = gitFor(services);
  return git.serial(record.repo, () => mergeBranch(services, git, part, agentId));
}

/** Deletes the part's branch and folder, with whatever is in them. */
function discardWorktree(services: Services, part: SplitPart, known: WorktreeRecord): Promise<SplitMergeOutcome> {
  const git = gitFor(services);
  return git.serial(known.repo, async () => {
    const record = worktreeRecord(services, part.id) ?? known;
    const { state, repo, path, branch } = record;
    if (state === 'merged') throw new OstrelError('conflict', `Part #${part.idx} is already merged.`);
    if (state === 'discarded') return { outcome: 'discarded' };

    if (existsSync(path) && (await isWorkable(git, record))) {
      await git.run(repo, ['worktree', 'remove', '--force', path], { timeoutMs: worktreeTimeoutMs });
    }
    if (existsSync(path) && !(await isWorkable(git, record))) await removeRemnant(services, git, record);
    await forgetMissing(git, record);
    if (await git.hasBranch(repo, branch)) await git.out(repo, ['branch', '-D', '--', branch]);
    const discarded: WorktreeRecord = { ...withoutFolder(record), state: 'discarded' };
    saveWorktreeRecord(services, existsSync(path) ? { ...discarded, leftover: true } : discarded);
    return { outcome: 'discarded' };
  });
}

async function mergeBranch(
  services: Services,
  git: GitRunner,
  part: SplitPart,
  agentId: string,
): Promise<SplitMergeOutcome> {
  const closed = worktreeToMerge(services, part, 'merge');
  const { branch, base, repo, split } = closed;
  const { into } = split;
  const named = `part #${part.idx}`;
  const nothing = closed.unsaved
    ? `No changes in ${named} to merge, but there is work in ${closed.rel}: I save it from there, then discard it.`
    : `No changes in ${named} to merge: I discard it.`;
  if (!existsSync(into)) {
    refuse(`The folder ${named} started in is gone: I merge ${branch} where ${base} is checked out, or discard it.`);
  }
  if (!(await git.hasBranch(repo, branch))) refuse(nothing);
  const record = await refreshStat(services, git, closed);
  await checkTarget(git, record, named);
  if (record.stat.ahead <= 0) {
    // Merged by hand, or just before the runtime was cut off.
    return record.stat.files > 0 ? afterMerge(services, git, record) : refuse(nothing);
  }
  await checkOverwritten(git, record, named);

  // The person's settings for a branch may add options of their own to a merge.
  const flags = ['--no-ff', '--commit', '--no-squash', '--no-edit', '--no-verify'];
  const message = `Merge ${branch}: ${named} ${cutText(cleanLine(part.title), 80)}`;
  const result = await git.run(into, ['merge', ...flags, '-m', message, branchRef(branch)], {
    identity: agentIdentity(services, agentId),
    timeoutMs: 2 * minuteMs,
  });
  return result.code === 0 ? afterMerge(services, git, record) : undoMerge(services, git, record, result);
}

async function afterMerge(services: Services, git: GitRunner, record: WorktreeRecord): Promise<SplitMergeOutcome> {
  const sha = (await git.out(record.split.into, ['rev-parse', 'HEAD'])).trim();
  const merged = saveWorktreeRecord(services, { ...record, merge: { at: services.clock.now(), sha } });
  const isOver = (await isInBase(git, merged)) && (await deleteBranch(git, merged));
  if (isOver) saveWorktreeRecord(services, { ...merged, state: 'merged' });
  else await refreshStat(services, git, merged);
  return { outcome: 'merged' };
}

/** Puts the folder back as it was before the merge. */
async function undoMerge(
  services: Services,
  git: GitRunner,
  record: WorktreeRecord,
  result: GitResult,
): Promise<SplitMergeOutcome> {
  const { branch, split } = record;
  const { into } = split;
  const note = (outcome: { conflicts: string[] } | { error: string }) =>
    void saveWorktreeRecord(services, { ...record, merge: { at: services.clock.now(), ...outcome } });

  // The person may have begun a merge of their own since the folder was checked.
  const isOurs = async () => (await mergedCommit(git, into)) === record.tip;
  const conflicts = (await isOurs()) ? await conflictingPaths(git, into) : [];
  if (await isOurs()) await git.run(into, ['merge', '--abort']);
  if (await isOurs()) {
    note({ error: 'merge --abort failed' });
    refuse(`The merge of ${branch} stopped and could not be undone: I run git merge --abort in my folder.`);
  }
  if (conflicts.length > 0) {
    note({ conflicts: conflicts.slice(0, worktreeLimits.viewNames) });
    return { outcome: 'conflict', conflicts };
  }
  const error = git.firstLine(result);
  note({ error });
  // Stopped while it wrote files, before there was a merge to undo.
  const isHalfDone = (await statusEntries(git, into, 'no')).length > 0;
  return refuse(
    `The merge failed: ${error}${isHalfDone ? '. It left changes in my folder: I look at git status there first.' : ''}`,
  );
}
