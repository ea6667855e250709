import type { EachField } from '../columns.ts';
import { defaultSecurity, type SecuritySettings } from '../security/security-settings.ts';
import type { AiSettings, RetentionDays, Settings } from './settings.ts';
import { defaultAi, defaultRetention, partsAtOnceRange } from './settings.ts';

export function aiSettings(settings: Pick<Settings, 'ai'> | undefined): AiSettings {
  const { language, partsAtOnce = defaultAi.partsAtOnce } = settings?.ai ?? {};
  const { min, max } = partsAtOnceRange;
  const usable = Number.isInteger(partsAtOnce) && partsAtOnce >= min && partsAtOnce <= max;
  return {
    language: language === 'english' ? language : defaultAi.language,
    partsAtOnce: usable ? partsAtOnce : defaultAi.partsAtOnce,
  } satisfies EachField<AiSettings>;
}

/** The section over the defaults of its mode; Trust AI mode when there is none. */
export function securitySettings(settings: Pick<Settings, 'security'> | undefined): SecuritySettings {
  return { ...defaultSecurity(settings?.security?.mode ?? 'trust'), ...settings?.security };
}

export function retentionSettings(settings: Pick<Settings, 'lifecycle'> | undefined): RetentionDays {
  return { ...defaultRetention, ...settings?.lifecycle?.retention };
}
