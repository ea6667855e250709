import type { SecuritySettings } from '../../../common/security/security-settings.ts';
import { nothingAllowed } from '../gate/colleague-rights.ts';
import type { Crowd, GrantServices } from '../lasting-grants/grant-kinds.ts';
import { grantOf, keepGrant } from '../lasting-grants/lasting-grants.ts';

/** What the owner has allowed these people for good, with this agent. */
export function allowedFor(services: GrantServices, crowd: Crowd): SecuritySettings {
  return { ...nothingAllowed, ...openedFor(services, crowd) };
}

export function allowFor(services: GrantServices, crowd: Crowd, opened: Partial<SecuritySettings>): void {
  keepGrant(services, 'people', { ...crowd, opened: { ...openedFor(services, crowd), ...opened } });
}

function openedFor(services: GrantServices, crowd: Crowd): Partial<SecuritySettings> | undefined {
  return grantOf(services, 'people', crowd)?.opened;
}
