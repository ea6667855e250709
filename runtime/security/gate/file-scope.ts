import type { SecuritySettings } from '../../../common/security/security-settings.ts';
import { resolveRealPath } from '../../../machine/files/real-path.ts';
import { agentPlaces, type GatePlaces } from '../agent-places.ts';

/** The settings as an engine needs them that has tools of its own. What these change or fetch, the gate judges. */
export interface FileScope extends Pick<SecuritySettings, 'mode' | 'read' | 'commands' | 'web'> {
  /** The real paths of folders. */
  write: 'all' | string[];
}

export function fileScopeOf(security: SecuritySettings, places: GatePlaces, agentId: string): FileScope {
  const { mode, read, write, commands, web } = security;
  const folders = [...agentPlaces(places, agentId).write, ...security.writeFolders].map((one) => resolveRealPath(one));
  return { mode, read, commands, web, write: write === 'all' ? write : [...new Set(folders)] };
}
