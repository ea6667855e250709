import { join } from 'node:path';
import { defaultSecurity, type SecuritySettings } from '../../common/security/security-settings.ts';
import { securitySettings } from '../../common/settings/section-readers.ts';
import type { Settings } from '../../common/settings/settings.ts';
import { dataEntries } from '../storage/data-entries.ts';
import type { DataPaths } from '../storage/data-paths.ts';
import type { Capability } from './agent-need.ts';
import { agentPlaces, isSetupPath } from './agent-places.ts';
import { pathWithin, resolveRealPath } from './real-path.ts';
import type { GateRequest } from './security-gate.ts';

export interface Verdict {
  verdict: 'open' | 'ask' | 'closed';
  /** What it was decided under: a write into the app's own files counts as "setup". */
  capability: Capability;
}

/** The settings as they apply: in Trust AI mode only a few switches still count. */
export function effectiveSecurity(settings: Settings): SecuritySettings {
  const section = securitySettings(settings);
  if (section.mode !== 'trust') return section;
  const { money, publish, message, otherPcs, feedback = message } = section;
  return { ...defaultSecurity('trust'), money, publish, message, otherPcs, feedback };
}

/** What the settings say to a step that names at most a path. Only the security texts are ever closed to such a step. */
export function securityVerdict(
  security: SecuritySettings,
  paths: DataPaths,
  { agentId, capability, path: given }: Pick<GateRequest, 'agentId' | 'capability' | 'path'>,
): Verdict {
  const path = given === undefined ? undefined : resolveRealPath(given, paths.workspace);
  const openIf = (open: boolean, under = capability): Verdict => ({
    verdict: open ? 'open' : 'ask',
    capability: under,
  });
  const liesIn = (folders: string[]) => path !== undefined && folders.some((folder) => pathWithin(folder, path));
  if (security.mode === 'secure' && capability !== 'read' && liesIn([join(paths.data, dataEntries.security)])) {
    return { verdict: 'closed', capability: 'setup' };
  }
  const places = agentPlaces(paths, agentId);
  switch (capability) {
    case 'write':
      if (path && isSetupPath(paths, agentId, path)) return openIf(security.setup === 'yes', 'setup');
      return openIf(security.write === 'all' || liesIn([...places.write, ...security.writeFolders]));
    case 'read':
      return openIf(!path || security.read === 'all' || liesIn([...places.read, ...security.readFolders]));
    case 'computer':
      return openIf(security.computer !== 'ask');
    default:
      return openIf(security[capability] === 'yes');
  }
}
