import { existsSync } from 'node:fs';
import { isDeepStrictEqual } from 'node:util';
import { OstrelError } from '../../../../common/errors.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import type { Services } from '../../../services.ts';
import type { GitRunner } from '../runner/git-runner.ts';
import { branchRef, commitOf } from './repository.ts';
import { saveWorktreeRecord, type WorktreeRecord, type WorktreeStat, worktreeLimits } from './worktree-record.ts';

/** What a submodule holds is its own repository's matter. */
export const withoutSubmodules = '--ignore-submodules=dirty';

/** For lists that must be whole: a project may have very many files. */
export const allNames = { maxBytes: 256 * mebibyte };

export function nulEntries(output: string): string[] {
  return output.split('\0').filter(Boolean);
}

/** Two signs, a blank and the path for whatever is not committed as it is; ignored files are not among it. */
export async function statusEntries(git: GitRunner, folder: string, untracked: 'all' | 'no'): Promise<string[]> {
  const flags = ['--porcelain=v1', '-z', `--untracked-files=${untracked}`, '--no-renames', withoutSubmodules];
  return nulEntries(await git.out(folder, ['status', ...flags], allNames));
}

/** Counts what a part changed, in its folder while that is open, else on its branch. */
export async function refreshStat(services: Services, git: GitRunner, record: WorktreeRecord): Promise<WorktreeRecord> {
  const { state, path, repo, branch, baseSha } = record;
  const isOpen = state === 'active' && existsSync(path);
  if (!isOpen && !(state === 'closed' && (await git.hasBranch(repo, branch)))) return record;

  const [folder, ref] = isOpen ? [path, 'HEAD'] : [repo, branchRef(branch)];
  const uncommitted = isOpen ? await statusEntries(git, path, 'all') : [];
  const flags = ['--numstat', '-z', '--no-ext-diff', '--no-textconv', '--no-renames', withoutSubmodules];
  const changed = nulEntries(
    await git.out(folder, ['diff', ...flags, baseSha, ...(isOpen ? [] : [ref]), '--'], allNames),
  );
  // Added lines, removed lines and the path; "-" for a file without lines.
  const counts = changed.map((entry) => /^(\S+)\t(\S+)\t(.*)$/s.exec(entry) ?? []);
  const sum = (column: 1 | 2) => counts.reduce((total, entry) => total + (Number(entry[column]) || 0), 0);
  const names = [
    ...new Set([...uncommitted.map((entry) => entry.slice(3)), ...counts.map(([, , , path = '']) => path)]),
  ].sort();

  const stat: WorktreeStat = {
    files: names.length,
    added: sum(1),
    removed: sum(2),
    ahead: await commitsAhead(git, folder, ref, record),
    dirty: uncommitted.length > 0,
    names: names.slice(0, worktreeLimits.storedNames),
    at: services.clock.now(),
  };
  const tip = await commitOf(git, folder, ref);
  const isKnown = tip === record.tip && isDeepStrictEqual({ ...stat, at: 0 }, { ...record.stat, at: 0 });
  return isKnown ? record : saveWorktreeRecord(services, { ...record, stat, tip });
}

/** The commits that the base has not. */
export async function commitsAhead(
  git: GitRunner,
  folder: string,
  ref: string,
  { base, baseSha, branch }: WorktreeRecord,
): Promise<number> {
  // The base may be gone.
  for (const known of [[branchRef(base), baseSha], [baseSha]]) {
    const { code, stdout } = await git.probe(folder, ['rev-list', '--count', ref, '--not', ...known, '--']);
    if (code === 0 && /^\d+\s*$/.test(stdout)) return Number(stdout);
  }
  throw new OstrelError('conflict', `git rev-list could not count the commits of ${branch}.`);
}
