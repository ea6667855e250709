import type { Services } from '../services.ts';

/** Whether the first run was ever finished; opening it again does not take that back. */
export function companySetUp({ kv, settings, clock }: Pick<Services, 'kv' | 'settings' | 'clock'>): boolean {
  if (kv.get('company.state', 'setUp') === true) return true;
  if (settings.get().onboarding.step !== 'done') return false;
  kv.set('company.state', 'setUp', true, clock.now());
  return true;
}
