import { existsSync } from 'node:fs';
import { attempt } from '../../../../common/attempt.ts';
import { hasEnded } from '../../../../common/records/split.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { SplitStore } from '../../split-store.ts';
import { gitFor } from '../runner/git-for.ts';
import { closeWorktree } from './close-worktree.ts';
import { isWorkable, removeRemnant, withoutFolder } from './remove-worktree.ts';
import { saveWorktreeRecord, type WorktreeRecord, worktreeRecord, worktreeRecords } from './worktree-record.ts';

/** Closes the worktrees of parts that have ended, and tries again to remove what resisted. */
export async function sweepWorktrees(services: Services): Promise<void> {
  const splits = new SplitStore(services.db);
  for (const record of worktreeRecords(services)) {
    // What could not be saved waits for its origin to merge or discard it.
    if (record.state !== 'active' && (!record.leftover || record.unsaved)) continue;
    const part = splits.getSplit(record.taskId);
    // Also one that is closed: its part may be about to open it again.
    if ((part && !hasEnded(part)) || isRunning(services, record.taskId)) continue;
    const isOver = record.state === 'merged' || record.state === 'discarded';
    const step = async () => void (await (isOver ? tidy(services, record) : closeWorktree(services, record)));
    await guardedAsync(services.log, 'split worktree not closed', step, { splitId: record.taskId });
  }
}

/** A stopped part counts as ended at once, while its turn may still write for some seconds. */
export function isRunning({ turns }: Services, splitId: string): boolean {
  return attempt(() => turns.splitLanes().some((lane) => lane.splitId === splitId)) ?? false;
}

async function tidy(services: Services, known: WorktreeRecord): Promise<void> {
  const git = gitFor(services);
  await git.serial(known.repo, async () => {
    const record = worktreeRecord(services, known.taskId) ?? known;
    if (!record.leftover) return;
    if (!existsSync(record.path)) saveWorktreeRecord(services, withoutFolder(record));
    else if (!(await isWorkable(git, record))) {
      saveWorktreeRecord(services, await removeRemnant(services, git, record));
    }
  });
}
