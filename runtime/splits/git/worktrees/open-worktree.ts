import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { errorText, OstrelError } from '../../../../common/errors.ts';
import type { SplitGroup, SplitPart } from '../../../../common/records/split.ts';
import { samePath } from '../../../../machine/files/path-keys.ts';
import { pathWithin, resolveRealPath } from '../../../../machine/files/real-path.ts';
import type { Services } from '../../../services.ts';
import { resolveInside, workspaceRelative } from '../../../tools/files/workspace-paths.ts';
import { workFolder } from '../../../turns/presence/work-folder.ts';
import type { GitRunner } from '../runner/git-runner.ts';
import { deleteBranch } from './close-worktree.ts';
import { refreshStat } from './count-changes.ts';
import { forgetMissing, isWorkable, removeWorktree, withoutFolder, worktreeTimeoutMs } from './remove-worktree.ts';
import { baseOf, currentBranch, isFolder, openRepository, type Repository } from './repository.ts';
import { sweepWorktrees } from './sweep-worktrees.ts';
import { freeBranch, partBranch, worktreePath } from './worktree-names.ts';
import {
  emptyStat,
  saveWorktreeRecord,
  type WorktreeLimits,
  type WorktreeRecord,
  worktreeLimits,
  worktreeRecord,
  worktreeRecords,
} from './worktree-record.ts';

/** Why parts of this folder can get no worktree; nothing when they can. */
export async function canIsolate(services: Services, cwd: string): Promise<string | undefined> {
  try {
    await baseOf(await openRepository(services, cwd || services.paths.workspace));
    return undefined;
  } catch (error) {
    if (error instanceof OstrelError) return error.message;
    services.log.warn('split worktree check failed', { error: errorText(error) });
    return 'Git could not check the working folder.';
  }
}

/** The folder that a part works in, on a branch of its own. Asked again, a part gets back what it had. */
export async function openWorktree(
  services: Services,
  group: Pick<SplitGroup, 'id' | 'cwd' | 'agentId'>,
  part: SplitPart,
  limits: WorktreeLimits = worktreeLimits,
): Promise<{ cwd: string; branch: string }> {
  try {
    await sweepWorktrees(services);
    const folder = resolveRealPath(group.cwd ?? workFolder(services, group.agentId));
    const place = await openRepository(services, folder);
    const { path, branch } = await place.git.serial(place.repo, () => worktreeOf(services, place, group, part, limits));
    const sameFolder = join(path, relative(place.top, folder));
    return { cwd: isFolder(sameFolder) && pathWithin(path, sameFolder) ? sameFolder : path, branch };
  } catch (error) {
    if (!(error instanceof OstrelError)) throw error;
    const text = `Part #${part.idx} got no worktree: ${error.message}`;
    throw new OstrelError(error.code, text, { details: { ...error.details, splitId: part.id } });
  }
}

async function worktreeOf(
  services: Services,
  place: Repository,
  group: Pick<SplitGroup, 'id'>,
  part: SplitPart,
  limits: WorktreeLimits,
): Promise<WorktreeRecord> {
  const { git, repo, repoName, top } = place;
  const known = worktreeRecord(services, part.id);
  const live = known && ['active', 'closed'].includes(known.state) ? known : undefined;
  if (live && !samePath(live.repo, repo)) {
    throw new OstrelError('conflict', `It already works in ${live.repoName} (${live.branch}).`);
  }
  if (live?.state === 'active' && live.tip && existsSync(live.path)) return refreshStat(services, git, live);
  checkLimits(services, part.id, repo, repoName, limits);
  if (live && !live.tip) {
    await removeWorktree(services, git, live);
    await deleteBranch(git, live);
  }
  if (live && (await git.hasBranch(repo, live.branch))) return reopened(services, place, live);

  const { base, baseSha } = await baseOf(place);
  const branch = await freeBranch(git, repo, partBranch(part.title, part.id));
  const { path, rel } = await newFolder(services, place, branch);
  if (existsSync(path)) {
    throw new OstrelError('conflict', `The folder ${rel} already exists. Pass another branch.`);
  }
  // Noted first, or nobody would take away what a crash leaves of it.
  const record = saveWorktreeRecord(services, {
    v: 1,
    taskId: part.id,
    repo,
    repoName,
    path,
    rel,
    branch,
    base,
    baseSha,
    state: 'active',
    createdBy: part.agentId,
    createdAt: services.clock.now(),
    updatedAt: services.clock.now(),
    stat: emptyStat,
    split: { groupId: group.id, into: top },
  });
  await addWorktree(git, repo, ['-b', branch, path, baseSha]);
  return saveWorktreeRecord(services, { ...record, tip: baseSha });
}

/** The part's branch in a folder again: the part was closed, or its folder is gone. */
async function reopened(services: Services, place: Repository, live: WorktreeRecord): Promise<WorktreeRecord> {
  const { git, repo } = place;
  const { path, rel } = await newFolder(services, place, live.branch);
  const old = live.leftover && !live.unsaved && existsSync(live.path);
  const record = old ? await removeWorktree(services, git, live) : live;
  const isOpen = existsSync(path) && (await isWorkable(git, { ...record, path }));
  if (!isOpen || (await currentBranch(git, path)) !== live.branch) {
    if (existsSync(path)) {
      throw new OstrelError('conflict', `The folder ${rel} already exists. Remove it, then try again.`);
    }
    await forgetMissing(git, record);
    await addWorktree(git, repo, [path, live.branch]);
  }
  const open: WorktreeRecord = { ...withoutFolder(record), path, rel, state: 'active' };
  return refreshStat(services, git, saveWorktreeRecord(services, open));
}

/** Large files are left as pointers: a part fetches those it needs. */
async function addWorktree(git: GitRunner, repo: string, args: string[]): Promise<void> {
  const options = { timeoutMs: worktreeTimeoutMs, env: { GIT_LFS_SKIP_SMUDGE: '1' } };
  await git.out(repo, ['worktree', 'add', ...args], options);
}

/** Refused when a link leads it out of the workspace. */
async function newFolder({ paths }: Services, { workspace, repo, repoName }: Repository, branch: string) {
  const path = worktreePath(workspace, repo, repoName, branch);
  resolveInside(workspace, path);
  await mkdir(dirname(path), { recursive: true });
  return { path, rel: workspaceRelative(paths.workspace, path) };
}

function checkLimits(
  services: Services,
  splitId: string,
  repo: string,
  repoName: string,
  limits: WorktreeLimits,
): void {
  const { perRepo, total } = limits;
  const others = worktreeRecords(services).filter(({ state, taskId }) => state === 'active' && taskId !== splitId);
  const here = others.filter((other) => samePath(other.repo, repo));
  const refuse = (text: string) => {
    throw new OstrelError('conflict', text, { details: { full: true } });
  };
  if (here.length >= perRepo) {
    refuse(`${repoName} already has ${perRepo} open worktrees. Finish or cancel a task there first.`);
  }
  if (others.length >= total) refuse(`Tamsel already has ${total} open worktrees. Finish or cancel a task first.`);
}
