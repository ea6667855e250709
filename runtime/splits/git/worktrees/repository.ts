import { statSync } from 'node:fs';
import { basename } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { OstrelError, throwBadRequest } from '../../../../common/errors.ts';
import { samePath } from '../../../../machine/files/path-keys.ts';
import { realPathWithin, resolveRealPath } from '../../../../machine/files/real-path.ts';
import type { Services } from '../../../services.ts';
import { resolveInside, workspaceRelative } from '../../../tools/files/workspace-paths.ts';
import { gitReady } from '../runner/git-for.ts';
import type { GitRunner } from '../runner/git-runner.ts';
import { worktreesDir } from './worktree-names.ts';

export interface Repository {
  git: GitRunner;
  /** The real path of its main worktree. */
  repo: string;
  repoName: string;
  workspace: string;
  /** The top of the checkout that the folder lies in: `repo`, or a worktree that the person made. */
  top: string;
}

/** The repository of a working folder, as long as both lie inside the workspace. */
export async function openRepository(services: Services, folder: string): Promise<Repository> {
  const git = await gitReady(services);
  const workspace = resolveRealPath(services.paths.workspace);
  const rel = workspaceRelative(workspace, folder);
  const refuse = () =>
    throwBadRequest(
      rel === '.'
        ? 'The working folder is the workspace itself, not a git repository inside it.'
        : `${rel} is not a git repository inside the workspace.`,
    );

  const real = attempt(() => resolveInside(workspace, folder));
  if (!real) throw new OstrelError('forbidden', 'The repository must lie inside the workspace.');
  if (!isFolder(real)) return refuse();

  const kind = await git.probe(real, ['rev-parse', '--is-inside-work-tree', '--is-bare-repository', '--show-toplevel']);
  const [isInside, isBare, top = ''] = kind.stdout.split(/\r?\n/);
  if (kind.code !== 0 || isInside !== 'true' || isBare !== 'false') return refuse();
  const [main] = await listWorktrees(git, real);
  if (!main) return refuse();
  const worktrees = worktreesDir(workspace);
  if (realPathWithin(main, worktrees)) {
    throwBadRequest(
      'The workspace itself is a git repository; put the project in its own folder inside the workspace.',
    );
  }
  // Inside a part's worktree no part opens another.
  const usable = (path: string) => path && realPathWithin(workspace, path) && !realPathWithin(worktrees, path);
  const realTop = top && resolveRealPath(top);
  if (!usable(main) || !usable(realTop)) return refuse();
  return { git, repo: main, repoName: basename(main), workspace, top: realTop };
}

/** The branch that new worktrees start from, and its commit. */
export async function baseOf({ git, top }: Pick<Repository, 'git' | 'top'>) {
  const base = await currentBranch(git, top);
  if (!base) {
    throw new OstrelError('conflict', 'The working folder is on a detached HEAD: check out a branch first.');
  }
  const baseSha = await commitOf(git, top, branchRef(base));
  if (baseSha) return { base, baseSha };
  throw new OstrelError('conflict', 'This repository has no commits yet. Commit once, then open a worktree.');
}

/** Named in full, a branch is never taken for an option, a tag or a commit. */
export function branchRef(branch: string): string {
  return `refs/heads/${branch}`;
}

/** Nothing on a detached HEAD. */
export async function currentBranch(git: GitRunner, folder: string): Promise<string | undefined> {
  const { code, stdout } = await git.probe(folder, ['symbolic-ref', '-q', 'HEAD']);
  return code === 0 ? stdout.trim().replace(/^refs\/heads\//, '') : undefined;
}

/** How a text names what a folder is on. */
export function branchWords(branch: string | undefined): string {
  return `'${branch ?? 'a detached HEAD'}'`;
}

export async function commitOf(git: GitRunner, folder: string, ref: string): Promise<string | undefined> {
  const { code, stdout } = await git.probe(folder, ['rev-parse', '--verify', '-q', `${ref}^{commit}`]);
  return code === 0 ? stdout.trim() || undefined : undefined;
}

/** The real paths of a repository's worktrees, the main one first. */
async function listWorktrees(git: GitRunner, folder: string): Promise<string[]> {
  const { code, stdout } = await git.probe(folder, ['worktree', 'list', '--porcelain']);
  if (code !== 0) return [];
  return Array.from(stdout.matchAll(/^worktree (.+)$/gm), ([, path = '']) => resolveRealPath(path));
}

export async function isWorktree(git: GitRunner, repo: string, path: string): Promise<boolean> {
  const real = resolveRealPath(path);
  return (await listWorktrees(git, repo)).some((listed) => samePath(listed, real));
}

export function isFolder(path: string): boolean {
  return attempt(() => statSync(path).isDirectory()) === true;
}
