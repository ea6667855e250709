import { join } from 'node:path';
import { agentFolderPath, isAgentFolderName } from '../storage/agent-folder.ts';
import { dataEntries } from '../storage/data-entries.ts';
import type { DataPaths } from '../storage/data-paths.ts';
import { pathWithin } from './real-path.ts';

export interface GatePlaces extends Pick<DataPaths, 'data' | 'workspace' | 'resources' | 'temp'> {
  /** The app key of the desktop app's own executable. */
  ownApp?: string;
}

const readableEntries = [...Object.values(dataEntries), 'blobs', 'logs', 'exports'].filter(
  (entry) => entry !== dataEntries.secrets,
);

/** The folders that are open to an agent whatever the settings say. */
export function agentPlaces(paths: GatePlaces, agentId: string): { read: string[]; write: string[] } {
  const write = [paths.workspace, ...ownFolders(paths, agentId)];
  return { write, read: [...write, ...readableEntries.map((entry) => join(paths.data, entry)), paths.resources] };
}

/** Writing here changes the app's own setup. */
export function isSetupPath(paths: GatePlaces, agentId: string, path: string): boolean {
  const { workspace, data } = paths;
  if (pathWithin(join(workspace, 'skills'), path)) return true;
  if (ownFolders(paths, agentId).some((folder) => pathWithin(folder, path))) return false;
  if (pathWithin(workspace, path) && !pathWithin(workspace, data)) return false;
  return pathWithin(data, path);
}

function ownFolders({ data, temp }: GatePlaces, agentId: string): string[] {
  return [...(isAgentFolderName(agentId) ? [agentFolderPath(data, agentId)] : []), join(data, 'memory'), temp];
}
