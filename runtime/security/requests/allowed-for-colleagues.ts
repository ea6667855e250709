import { defaultSecurity, type SecuritySettings } from '../../../common/security/security-settings.ts';
import type { Services } from '../../services.ts';

/** Those for whom an agent works in a turn. What the owner allows them for good holds for them together, with this agent. */
export interface Crowd {
  agentId: string;
  people: readonly string[];
}

const ns = 'security.colleagues';

/** The settings in which everything asks. */
export const nothingAllowed: SecuritySettings = {
  ...defaultSecurity('secure'),
  mode: 'trust',
  web: 'ask',
  team: 'ask',
};

export function allowedFor({ kv }: Pick<Services, 'kv'>, crowd: Crowd): Partial<SecuritySettings> {
  return kv.get<Partial<SecuritySettings>>(ns, crowdKey(crowd)) ?? {};
}

export function allowFor(
  { kv, clock }: Pick<Services, 'kv' | 'clock'>,
  crowd: Crowd,
  opened: Partial<SecuritySettings>,
): void {
  kv.set(ns, crowdKey(crowd), { ...allowedFor({ kv }, crowd), ...opened }, clock.now());
}

export function crowdKey({ agentId, people }: Crowd): string {
  return [agentId, ...[...people].sort()].join(' ');
}
