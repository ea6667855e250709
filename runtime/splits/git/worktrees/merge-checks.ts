import { existsSync, lstatSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { batchesOf } from '../../../../common/batches.ts';
import { type ErrorCode, OstrelError } from '../../../../common/errors.ts';
import { hasEnded, type SplitPart } from '../../../../common/records/split.ts';
import type { Services } from '../../../services.ts';
import type { GitRunner } from '../runner/git-runner.ts';
import { allNames, nulEntries, statusEntries } from './count-changes.ts';
import { branchRef, branchWords, commitOf, currentBranch } from './repository.ts';
import { isRunning } from './sweep-worktrees.ts';
import { type WorktreeRecord, worktreeRecord } from './worktree-record.ts';

export function refuse(message: string, code: ErrorCode = 'conflict'): never {
  throw new OstrelError(code, message);
}

/** The worktree of a part that has ended, and whose branch is still to be merged or discarded. */
export function worktreeToMerge(services: Services, part: SplitPart, action: 'merge' | 'discard'): WorktreeRecord {
  const { id, idx } = part;
  const record = worktreeRecord(services, id);
  if (!record) refuse(`Part #${idx} has no branch of its own: it worked in my folder.`, 'not_found');
  const status = isRunning(services, id) ? 'running' : part.status;
  if (!hasEnded({ status })) refuse(`Part #${idx} is still ${status}. Merge or discard it once it has ended.`);
  if (record.state === 'merged' || (record.state === 'discarded' && action === 'merge')) {
    refuse(`Part #${idx} is already ${record.state}.`);
  }
  return record;
}

/** The folder must be where the part started from, with nothing in it that a merge could mix up. */
export async function checkTarget(git: GitRunner, { base, split }: WorktreeRecord, named: string): Promise<void> {
  const folder = split.into;
  const current = await currentBranch(git, folder);
  if (current !== base) {
    const where = `My folder is on ${branchWords(current)}, not '${base}' where ${named} started`;
    refuse(`${where}: I switch back to ${base}, then merge.`);
  }
  if ((await statusEntries(git, folder, 'no')).length > 0) {
    const whose =
      'I commit what I changed there myself; the rest may be the person’s, so I ask them what becomes of it';
    refuse(`My folder has uncommitted changes: ${whose}. Then I merge ${named}.`);
  }
  const paths = ['rebase-merge', 'rebase-apply'].map((name) => git.out(folder, ['rev-parse', '--git-path', name]));
  const isRebasing = (await Promise.all(paths)).some((path) => existsSync(resolve(folder, path.trim())));
  if (isRebasing || (await mergedCommit(git, folder))) {
    refuse('My folder is in the middle of a merge or rebase: I finish it first.');
  }
}

/** Git would write over files that it ignores, and delete them when it undoes the merge. */
export async function checkOverwritten(
  git: GitRunner,
  { branch, split }: WorktreeRecord,
  named: string,
): Promise<void> {
  const folder = split.into;
  const changed = async (range: string[], filter: string) => {
    const flags = ['--name-only', '-z', '--no-renames', `--diff-filter=${filter}`];
    return nulEntries(await git.out(folder, ['diff', ...flags, ...range, '--'], allNames));
  };
  const touched = new Set(await changed([`HEAD...${branchRef(branch)}`], 'd'));
  const isThere = (name: string) => lstatSync(join(folder, name), { throwIfNoEntry: false }) !== undefined;
  const added = await changed(['HEAD', branchRef(branch)], 'A');
  const suspects = added.filter((name) => touched.has(name) && isThere(name));
  for (const some of batchesOf(suspects, 100)) {
    const paths = some.map((name) => `:(top,literal)${name}`);
    const [own] = nulEntries(await git.out(folder, ['ls-files', '--others', '-z', '--', ...paths]));
    if (own) {
      refuse(
        `My folder has a ${own} that git does not track, and ${named} adds its own: I move mine away, then merge.`,
      );
    }
  }
}

/** What is being merged into a folder. */
export function mergedCommit(git: GitRunner, folder: string): Promise<string | undefined> {
  return commitOf(git, folder, 'MERGE_HEAD');
}
