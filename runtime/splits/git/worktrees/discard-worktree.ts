import { existsSync } from 'node:fs';
import { OstrelError } from '../../../../common/errors.ts';
import type { SplitPart } from '../../../../common/records/split.ts';
import type { Services } from '../../../services.ts';
import type { SplitMergeOutcome } from '../../split-worktrees.ts';
import { gitFor } from '../runner/git-for.ts';
import { forgetMissing, isWorkable, removeRemnant, withoutFolder, worktreeTimeoutMs } from './remove-worktree.ts';
import { saveWorktreeRecord, type WorktreeRecord, worktreeRecord } from './worktree-record.ts';

/** Deletes the part's branch and folder, with whatever is in them. */
export function discardWorktree(
  services: Services,
  part: SplitPart,
  known: WorktreeRecord,
): Promise<SplitMergeOutcome> {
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
