import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { agentFiles, agentsDir } from '../agent-folder.ts';
import { UpgradeError } from './upgrade-error.ts';

/**
 * A company whose data file has vanished or was emptied would pass for a new one, and the person for somebody who has
 * never been here. Its agents' folders tell.
 */
export function refuseLostData(file: string, dataDir: string): void {
  const agents = agentsDir(dataDir);
  // One that is there and cannot be read fails here: nobody knows then that the company is new.
  const names = statSync(agents, { throwIfNoEntry: false })?.isDirectory() ? readdirSync(agents) : [];
  if (!names.some((name) => existsSync(join(agents, name, agentFiles.manifest)))) return;
  const size = statSync(file, { throwIfNoEntry: false })?.size;
  const state = size === undefined ? 'is gone' : size === 0 ? 'is empty' : 'has no tables';
  throw new UpgradeError('data_unreadable', `The data file of this company ${state}: ${file}`);
}
