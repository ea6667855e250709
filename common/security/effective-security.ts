import { securitySettings } from '../settings/section-readers.ts';
import type { Settings } from '../settings/settings.ts';
import { defaultSecurity, type SecuritySettings } from './security-settings.ts';
import type { trustSwitches } from './security-topics.ts';

/** The settings as they apply now. */
export function effectiveSecurity(settings: Pick<Settings, 'security'> | undefined): SecuritySettings {
  const section = securitySettings(settings);
  return section.mode === 'trust' ? trustSecurity(section) : section;
}

/** A section as it would apply in Trust AI mode, where only a few switches still count. */
export function trustSecurity(section: SecuritySettings): SecuritySettings {
  const { money, publish, message, otherPcs } = section;
  const kept = { money, publish, message } satisfies Record<(typeof trustSwitches)[number], unknown>;
  const feedback = feedbackPermission({ ...section, mode: 'trust' });
  return { ...defaultSecurity('trust'), ...kept, feedback, ...(otherPcs && { otherPcs }) };
}

export function otherPcsPermission({ otherPcs }: Pick<SecuritySettings, 'otherPcs'>): 'yes' | 'ask' | 'no' {
  return otherPcs ?? 'yes';
}

export function feedbackPermission(section: SecuritySettings): 'yes' | 'ask' | 'no' {
  return section.mode === 'trust' ? feedbackChoice(section) : 'no';
}

/** Until the person says otherwise, feedback to the maker counts as a message to other people. */
export function feedbackChoice({ feedback, message }: Pick<SecuritySettings, 'feedback' | 'message'>) {
  return feedback ?? message;
}

export function allowedWebDomains({ webDomains }: Pick<SecuritySettings, 'webDomains'>): string[] {
  return webDomains ?? [];
}
