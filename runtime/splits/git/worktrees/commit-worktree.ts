import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { OstrelError } from '../../../../common/errors.ts';
import { cutText, firstChars } from '../../../../common/text/cut-text.ts';
import type { GitRunner } from '../runner/git-runner.ts';
import type { GitIdentity } from '../runner/git-setting.ts';
import { allNames, nulEntries, statusEntries, withoutSubmodules } from './count-changes.ts';
import { branchRef, branchWords, currentBranch } from './repository.ts';
import { type WorktreeRecord, worktreeLimits } from './worktree-record.ts';

const unknownOption = 129;

interface Committed {
  /** Absent when there was nothing to commit. */
  sha?: string;
  /** Repositories that were made or cloned in the folder. Git would keep only a pointer to them. */
  leftOut: string[];
}

/** Puts everything in a worktree on its branch, or fails and says what keeps it off. */
export async function commitWorktree(
  git: GitRunner,
  record: WorktreeRecord,
  message: string,
  identity: GitIdentity,
): Promise<Committed> {
  const { path, branch } = record;
  const current = await currentBranch(git, path);
  if (current !== branch) {
    if (await isSavedBy(git, record)) return { leftOut: [] };
    throw conflict(`The worktree is on ${branchWords(current)}, not ${branch}; switch back first.`);
  }
  // Adding a file with conflict marks would settle the conflict with the marks in it.
  const unresolved = await conflictingPaths(git, path);
  if (unresolved.length > 0) throw conflict(`A merge there left conflicts in ${cutText(unresolved.join(', '), 200)}.`);

  // Without `--sparse`, which git has since 2.34, it skips what lies outside a sparse checkout, partly without a word.
  const added = await git.probe(path, ['add', '-A', '--sparse']);
  if (added.code === unknownOption) await git.out(path, ['add', '-A']);
  else if (added.code !== 0) throw conflict(`git add failed: ${git.firstLine(added)}`);
  const leftOut = await unstageRepositories(git, path);
  const staged = await git.probe(path, ['diff', '--cached', '--quiet', '--no-ext-diff', withoutSubmodules]);
  if (staged.code === 0) return { leftOut };
  if (staged.code !== 1) throw conflict(`git diff failed: ${git.firstLine(staged)}`);
  await git.out(path, ['commit', '--no-verify', '-q', '-m', commitMessage(message, record.taskId)], { identity });
  return { sha: (await git.out(path, ['rev-parse', 'HEAD'])).trim(), leftOut };
}

export async function conflictingPaths(git: GitRunner, folder: string): Promise<string[]> {
  return nulEntries(await git.out(folder, ['diff', '--name-only', '--diff-filter=U', '-z', withoutSubmodules]));
}

/** Whether the branch already holds all there is, although the worktree is on another one or on none. */
async function isSavedBy(git: GitRunner, { path, branch }: WorktreeRecord): Promise<boolean> {
  if ((await statusEntries(git, path, 'all')).length > 0) return false;
  const { code, stdout } = await git.probe(path, ['rev-list', '--count', 'HEAD', '--not', branchRef(branch), '--']);
  return code === 0 && stdout.trim() === '0';
}

/** Takes back what would point to commits that nobody else can fetch. */
async function unstageRepositories(git: GitRunner, folder: string): Promise<string[]> {
  const flags = ['--porcelain=v2', '-z', '--untracked-files=no', '--no-renames', '--ignore-submodules=none'];
  const changed = nulEntries(await git.out(folder, ['status', ...flags], allNames));
  const repositories = changed.flatMap((entry) => /^1 \S+ S\S+ (?:\S+ ){5}(.+)$/s.exec(entry)?.[1] ?? []);
  const own: string[] = [];
  for (const path of repositories) if (await hasOwnWork(git, join(folder, path))) own.push(path);
  if (own.length > 0) await git.out(folder, ['reset', '-q', '--', ...own.map((path) => `:(top,literal)${path}`)]);
  return own;
}

/** A submodule's `.git` is a file, and its commits may stand on a server. A folder is a repository that was put there. */
async function hasOwnWork(git: GitRunner, repository: string): Promise<boolean> {
  const found = lstatSync(join(repository, '.git'), { throwIfNoEntry: false });
  if (!found || found.isDirectory()) return found !== undefined;
  const uncommitted = await git.out(repository, [
    'status',
    '--porcelain',
    '--untracked-files=normal',
    '--ignore-submodules=none',
  ]);
  const unknown = ['rev-list', '-n', '1', 'HEAD', '--branches', '--not', '--remotes', '--'];
  return uncommitted !== '' || (await git.out(repository, unknown)) !== '';
}

function commitMessage(text: string, splitId: string): string {
  const [first = '', ...others] = firstChars(text.trim(), worktreeLimits.commitMessage).split('\n');
  const paragraphs = [cutText(first.trim(), 120) || 'Tamsel changes', others.join('\n').trim()];
  return [...paragraphs.filter(Boolean), `Tamsel-Split: ${splitId}`].join('\n\n');
}

function conflict(message: string): OstrelError {
  return new OstrelError('conflict', message);
}
