import { canCall, session } from '../foundation/link/session.ts';

export function canEditSettings(): boolean {
  return canCall('settings.update');
}

/** Stands in the place of controls that this connection may not use. */
export function settingsLockNote(): string {
  if (session.value?.kind === 'person') return 'Set by the owner of the organisation';
  return 'Change this on the PC, or over a secure connection';
}
