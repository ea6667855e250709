import { existsSync, renameSync } from 'node:fs';
import { guarded, type Log } from '../../../machine/log/log.ts';
import { agentFolderPath } from '../../storage/agent-folder.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import type { Moves } from '../merge/numbering-result.ts';

/** Never over a folder that stays. One that is itself about to move steps aside first, as when two ids swap. */
export function moveAgentFolders(paths: Pick<DataPaths, 'data' | 'workspace'>, ids: Moves<string>, log: Log): void {
  for (const root of new Set([paths.data, paths.workspace])) {
    const waiting = ids
      .map(([from, to]) => ({ from: agentFolderPath(root, from), to: agentFolderPath(root, to) }))
      .filter(({ from }) => existsSync(from));
    for (let next = waiting.shift(); next; next = waiting.shift()) {
      const { from, to } = next;
      const inTheWay = waiting.find((later) => later.from === to);
      const move = () => {
        if (inTheWay) {
          renameSync(to, `${to}.moving`);
          inTheWay.from = `${to}.moving`;
        }
        if (!existsSync(to)) renameSync(from, to);
      };
      guarded(log, 'numbers: an agent folder did not move with its id', move, { from, to });
    }
  }
}
