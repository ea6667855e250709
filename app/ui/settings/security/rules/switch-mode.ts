import type { SecurityMode, SecuritySettings } from '../../../../../common/security/security-settings.ts';
import { defaultSecurity, permissionCategories } from '../../../../../common/security/security-settings.ts';
import { chosenLists } from './chosen-lists.ts';
import { pcUseChoice, trustSwitches } from './switches.ts';

/**
 * The keys that a change of the mode writes. Secure starts from its defaults, unless the person has set up a Secure
 * mode of their own before. An update merges key by key, so who uses the PC is reset by name.
 */
export function switchMode(section: SecuritySettings, mode: SecurityMode): Partial<SecuritySettings> {
  if (mode === 'trust' || hasSecureChoices(section)) return { mode };
  return { ...defaultSecurity('secure'), ...(pcUseChoice(section) === 'team' && { pcUse: 'shared' }) };
}

function hasSecureChoices(section: SecuritySettings): boolean {
  const trust = defaultSecurity('trust');
  const secureOnly = permissionCategories.filter((key) => !trustSwitches.some((other) => other === key));
  return (
    secureOnly.some((key) => section[key] !== trust[key]) ||
    Object.values(chosenLists).some(({ field }) => section[field]?.length)
  );
}
