import { signal } from '@preact/signals';
import { modeChoicePatch } from '../../../common/security/security-modes.ts';
import type { SecurityMode } from '../../../common/security/security-settings.ts';
import { securitySettings } from '../../../common/settings/section-readers.ts';
import type { Settings, SettingsPatch } from '../../../common/settings/settings.ts';

export const languageOptions = [
  { value: 'en', label: 'English' },
  { value: 'de', label: 'Deutsch' },
  { value: 'fr', label: 'Français' },
  { value: 'es', label: 'Español' },
];

export interface AboutEntries {
  name: string;
  company: string;
  language: string;
  mode: SecurityMode;
  share: boolean;
}

/** What the person has entered; it outlives the card while they move between the steps. */
export const typedEntries = signal<Partial<AboutEntries>>({});

/** A company that was used before keeps what it has; a new one starts careful. */
export function aboutDefaults(settings: Settings, usedBefore: boolean): AboutEntries {
  const { name, company, language } = settings.profile;
  return {
    name,
    company,
    language: offeredLanguage(language),
    mode: usedBefore ? securitySettings(settings).mode : 'secure',
    share: usedBefore && sharesWithLibrary(settings),
  };
}

/** Only what differs from the stored profile. */
export function profilePatch({ profile }: Settings, entries: AboutEntries): SettingsPatch {
  const name = entries.name.trim();
  const company = entries.company.trim();
  const changed = {
    ...(name !== profile.name && { name }),
    ...(company !== profile.company && { company }),
    ...(entries.language !== offeredLanguage(profile.language) && { language: entries.language }),
  };
  return Object.keys(changed).length > 0 ? { profile: changed } : {};
}

export function startPatch(settings: Settings, entries: AboutEntries): SettingsPatch {
  const security = modeChoicePatch(settings.security, entries.mode);
  return {
    ...profilePatch(settings, entries),
    ...(entries.share !== sharesWithLibrary(settings) && { library: { publish: entries.share } }),
    ...(security && { security }),
  };
}

function sharesWithLibrary({ library }: Settings): boolean {
  return library?.publish !== false;
}

function offeredLanguage(tag: string): string {
  const language = tag.split(/[-_]/)[0]?.toLowerCase();
  return languageOptions.find(({ value }) => value === language)?.value ?? 'en';
}
