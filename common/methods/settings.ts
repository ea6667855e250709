import type { Field } from '../fields/field.ts';
import { is } from '../fields/is.ts';
import type { SecurityChange } from '../records/security-change.ts';
import type { Settings, SettingsPatch, SettingsSection } from '../settings/settings.ts';
import { reading, repeatable } from './method.ts';

type SectionFields = { [Section in SettingsSection]-?: Field<unknown, SettingsPatch[Section] | undefined> };

const section = is.anything<never>().schema({ type: ['object', 'null'] });

/** The settings check what is in a section, and refuse an unknown one in their own words. */
const sections: SectionFields = {
  profile: section,
  preferences: section,
  notifications: section,
  day: section,
  ai: section,
  routing: section,
  providers: section,
  voice: section,
  calls: section,
  security: section,
  pwa: section,
  devices: section,
  pointer: section,
  calendar: section,
  apps: section,
  library: section,
  lifecycle: section,
  feedback: section,
  usage: section,
  onboarding: section,
};

export const settingsMethods = {
  'settings.get': reading<Settings>().takes('All settings.'),
  'settings.update': repeatable<Settings>().takes(
    'Changes settings; null puts a key back to its default, and { add, drop } changes a list.',
    sections,
  ),
  'settings.securityLog': reading<SecurityChange[]>().takes('Who changed which security setting, newest first.'),
};
