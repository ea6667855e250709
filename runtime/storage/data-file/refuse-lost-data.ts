import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { agentFiles, agentsDir } from '../agent-folder.ts';
import { UpgradeError } from './upgrade-error.ts';

/**
 * A company whose data file has vanished or was emptied would pass for a new one, and the person for somebody who has
 * never been here. Its agents' folders tell.
 */
export function refuseLostData(file: string, dataDir: string): void {
  const agents = agentsDir(dataDir);
  const names = attempt(() => readdirSync(agents)) ?? [];
  if (!names.some((name) => existsSync(join(agents, name, agentFiles.manifest)))) return;
  const state = existsSync(file) ? 'is empty' : 'is gone';
  throw new UpgradeError('data_unreadable', `The data file of this company ${state}: ${file}`);
}
