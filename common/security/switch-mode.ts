import { placeLists } from './open-places.ts';
import {
  defaultSecurity,
  permissionCategories,
  type SecurityMode,
  type SecuritySettings,
} from './security-settings.ts';
import { trustSwitches } from './security-topics.ts';

/**
 * The keys that a change of the mode writes. Secure starts from its defaults, unless the person has set up a Secure
 * mode of their own before. An update merges key by key, so who uses the PC is reset by name.
 */
export function switchMode(section: SecuritySettings, mode: SecurityMode): Partial<SecuritySettings> {
  if (mode === 'trust' || hasSecureChoices(section)) return { mode };
  return { ...defaultSecurity('secure'), ...(section.pcUse === 'team' && { pcUse: 'shared' }) };
}

function hasSecureChoices(section: SecuritySettings): boolean {
  const trust = defaultSecurity('trust');
  const secureOnly = permissionCategories.filter((key) => !trustSwitches.some((other) => other === key));
  const hasPlaces = Object.values(placeLists).some(({ field }) => section[field]?.length);
  return hasPlaces || secureOnly.some((key) => section[key] !== trust[key]);
}
