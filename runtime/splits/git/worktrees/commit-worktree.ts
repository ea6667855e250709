import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { cutText, firstChars } from '../../../../common/text/cut-text.ts';
import type { GitRunner } from '../runner/git-runner.ts';
import type { GitIdentity } from '../runner/git-setting.ts';
import { nulEntries, statusEntries, withoutSubmodules } from './count-changes.ts';
import { branchRef, branchWords, currentBranch } from './repository.ts';
import { type WorktreeRecord, worktreeLimits } from './worktree-record.ts';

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

  await git.out(path, ['add', '-A']);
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

/** A submodule's `.git` is a file; a folder is a repository of its own that nobody else can fetch. */
async function unstageRepositories(git: GitRunner, folder: string): Promise<string[]> {
  const flags = ['--cached', '--raw', '-z', '--no-ext-diff', '--no-renames', '--diff-filter=A', withoutSubmodules];
  const entries = nulEntries(await git.out(folder, ['diff', ...flags]));
  const added = entries.flatMap((entry, index) => (/^:\d+ 160000 /.test(entry) ? (entries[index + 1] ?? []) : []));
  const own = added.filter((path) => attempt(() => lstatSync(join(folder, path, '.git')).isDirectory()));
  if (own.length > 0) await git.out(folder, ['reset', '-q', '--', ...own.map((path) => `:(top,literal)${path}`)]);
  return own;
}

function commitMessage(text: string, splitId: string): string {
  const [first = '', ...others] = firstChars(text.trim(), worktreeLimits.commitMessage).split('\n');
  const paragraphs = [cutText(first.trim(), 120) || 'Tamsel changes', others.join('\n').trim()];
  return [...paragraphs.filter(Boolean), `Tamsel-Split: ${splitId}`].join('\n\n');
}

function conflict(message: string): OstrelError {
  return new OstrelError('conflict', message);
}
