import { join } from 'node:path';
import { allowedWebDomains } from '../../../common/security/effective-security.ts';
import type { SecuritySettings } from '../../../common/security/security-settings.ts';
import { agentManifestPath, isAgentFolderName } from '../../storage/agent-folder.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import { agentPlaces, type GatePlaces } from '../agent-places.ts';
import { pathWithin, resolveRealPath } from '../real-path.ts';

/** The settings as an engine needs them that runs file tools of its own. All folders are real paths. */
export interface FileScope extends Pick<SecuritySettings, 'mode' | 'commands' | 'web'> {
  read: 'all' | string[];
  write: 'all' | string[];
  sites: string[];
  /** Never written. */
  closed: string[];
  /** Files and folders. Written only after the gate has asked, though `write` covers them. */
  guarded: string[];
}

export function fileScopeOf(security: SecuritySettings, places: GatePlaces, agentId: string): FileScope {
  const { mode, read, write, commands, web, setup } = security;
  const own = agentPlaces(places, agentId);
  const real = (folders: string[]) => [...new Set(folders.map((folder) => resolveRealPath(folder)))];
  const opensData =
    write === 'all' ||
    pathWithin(places.workspace, places.data) ||
    security.writeFolders.some((folder) => pathWithin(folder, places.data) || pathWithin(places.data, folder));
  return {
    mode,
    read: read === 'all' ? read : real([...own.read, ...security.readFolders]),
    write: write === 'all' ? write : real([...own.write, ...security.writeFolders]),
    commands,
    web,
    sites: allowedWebDomains(security),
    closed: mode === 'trust' ? [] : real([join(places.data, dataEntries.security)]),
    guarded: real([
      ...(commands === 'yes' ? [] : (places.programs?.() ?? [])),
      ...(setup === 'yes' ? [] : ['skills', 'agents'].map((folder) => join(places.workspace, folder))),
      ...(setup !== 'yes' && opensData ? [places.data] : []),
      ...(setup !== 'yes' && isAgentFolderName(agentId) ? [agentManifestPath(places.data, agentId)] : []),
    ]),
  };
}
