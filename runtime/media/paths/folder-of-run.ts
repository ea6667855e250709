import type { Services } from '../../services.ts';

/** Where the relative paths of a run start: in the worktree of the part that it is, else in the workspace. */
export function folderOfRun({ runs, splits, paths }: Services, runId: string | undefined): string {
  const splitId = runId && runs.get(runId)?.splitId;
  const part = splitId ? splits.turnFor(splitId) : undefined;
  return (part?.worktree && part.cwd) || paths.workspace;
}
