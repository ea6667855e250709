import { basename, dirname, join, relative, sep } from 'node:path';
import { pathWithin, realPathWithin, resolveRealPath } from '../../machine/files/real-path.ts';
import { agentFolderPath, agentManifestPath, isAgentFolderName } from '../storage/agent-folder.ts';
import { dataEntries } from '../storage/data-entries.ts';
import type { DataPaths } from '../storage/data-paths.ts';
import type { ConnectorPass, ToolPass } from './gate/gate-request.ts';

interface OpenPlaces {
  read: string[];
  write: string[];
}

export interface GatePlaces extends Pick<DataPaths, 'data' | 'workspace' | 'resources' | 'temp'> {
  /** The app key of the desktop app's own executable. */
  ownApp?: string;
  /** Files and folders that connected apps run. */
  programs?(): string[];
  /** Whether the person has allowed for good that agents tell this connected app things. */
  mayTell?(connector: ConnectorPass): boolean;
  /** What the person said of a connected app's tool. */
  toolCost?(tool: ToolPass): 'nothing' | 'money' | undefined;
  /** Of a turn that has fewer rights than its agent: the folders that are open to it, in place of the agent's. */
  open?: OpenPlaces;
}

/**
 * Not the folders of other agents, nor exported chats: what the person said to another agent alone stands there too,
 * in the record of its last turn.
 */
const closedEntries: string[] = [dataEntries.secrets, dataEntries.agents, dataEntries.browserHistory];
const readableEntries = [
  ...Object.values(dataEntries).filter((entry) => !closedEntries.includes(entry)),
  join(dataEntries.agents, 'README.md'),
  'blobs',
  'logs',
];

/** The folders that are open to an agent whatever the settings say. */
export function agentPlaces(paths: GatePlaces, agentId: string): OpenPlaces {
  if (paths.open) return paths.open;
  const write = [paths.workspace, ...ownFolders(paths, agentId)];
  return { write, read: [...write, ...readableEntries.map((entry) => join(paths.data, entry)), paths.resources] };
}

/** Writing at this real path changes the app's own setup. */
export function isSetupPath(paths: GatePlaces, agentId: string, path: string): boolean {
  const liesIn = (folder: string) => realPathWithin(resolveRealPath(folder), path);
  const { workspace, data } = paths;
  if (liesIn(join(workspace, 'skills')) || isOthersSkill(paths, agentId, path)) return true;
  if (!liesIn(data) || (liesIn(workspace) && !pathWithin(workspace, data))) return false;
  return !ownFolders(paths, agentId).some(liesIn) || isAgentManifest(paths, path);
}

/**
 * An agent follows the skills in its folder of the workspace, and so do those who report to it. It writes its own, but for
 * nobody else.
 */
function isOthersSkill({ workspace, open }: GatePlaces, agentId: string, path: string): boolean {
  const folders = resolveRealPath(join(workspace, 'agents'));
  if (!realPathWithin(folders, path)) return false;
  const [owner = ''] = relative(folders, path).split(sep);
  const isOwn = !open && realPathWithin(join(folders, agentId), path);
  return realPathWithin(join(folders, owner, 'skills'), path) && !isOwn;
}

/** The file that names an agent's home project, from where texts enter its prompt. */
export function isAgentManifest({ data, workspace }: Pick<GatePlaces, 'data' | 'workspace'>, path: string): boolean {
  const real = resolveRealPath(path, workspace);
  const agentId = basename(dirname(real));
  return isAgentFolderName(agentId) && realPathWithin(resolveRealPath(agentManifestPath(data, agentId)), real);
}

function ownFolders({ data, temp }: GatePlaces, agentId: string): string[] {
  return [...(isAgentFolderName(agentId) ? [agentFolderPath(data, agentId)] : []), join(data, 'memory'), temp];
}
