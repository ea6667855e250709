import type { RequestPlace } from '../../../common/records/security-request.ts';
import { allowedWebDomains } from '../../../common/security/effective-security.ts';
import type { GateCapability, SecuritySettings } from '../../../common/security/security-settings.ts';

/**
 * The keys that an "Always" answer changes. The others stay out: written down as they apply in Trust AI mode,
 * they would stay open after a switch to Secure mode.
 */
export function widenSecurity(
  section: SecuritySettings,
  capability: GateCapability,
  place?: RequestPlace,
): Partial<SecuritySettings> {
  if (!place) return { [capability]: capability === 'read' || capability === 'write' ? 'all' : 'yes' };
  const withPlace = (list: string[]) => [...new Set([...list, place.value])];
  const opened = (value: SecuritySettings['web']) => (value === 'ask' ? 'chosen' : value);
  if (place.kind === 'site') return { web: opened(section.web), webDomains: withPlace(allowedWebDomains(section)) };
  if (place.kind === 'app')
    return { computer: opened(section.computer), computerApps: withPlace(section.computerApps) };
  const readFolders = withPlace(section.readFolders);
  if (capability === 'read') return { readFolders };
  return { writeFolders: withPlace(section.writeFolders), ...(section.read === 'chosen' && { readFolders }) };
}
