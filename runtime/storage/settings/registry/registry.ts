import type { JsonObject } from '../../../../common/json.ts';
import type { Settings, SettingsSection } from '../../../../common/settings/settings.ts';
import { resolveZone } from '../../../../common/time/zone.ts';
import { ai, pointer } from './agent-work.ts';
import { calls } from './calls.ts';
import { apps, calendar } from './connectors.ts';
import { day } from './day.ts';
import { type DefaultContext, defaultOf, type KeyDefinition, type SectionDefinition } from './definitions.ts';
import { lifecycle } from './lifecycle.ts';
import { devices, pwa } from './network.ts';
import { notifications } from './notifications.ts';
import { onboarding } from './onboarding.ts';
import { preferences } from './preferences.ts';
import { profile } from './profile.ts';
import { providers } from './providers.ts';
import { routing } from './routing.ts';
import { security } from './security.ts';
import { feedback, library, usage } from './sharing.ts';
import { voice } from './voice.ts';

const sections: Readonly<Record<SettingsSection, SectionDefinition>> = {
  profile,
  preferences,
  notifications,
  day,
  ai,
  routing,
  providers,
  voice,
  calls,
  security,
  pwa,
  devices,
  pointer,
  calendar,
  apps,
  library,
  lifecycle,
  feedback,
  usage,
  onboarding,
};

/** Every setting, in the order of settings.json. Comments, schema, defaults and checks are all made from this. */
export const settingsRegistry: readonly SectionDefinition[] = Object.values(sections);

export function sectionDefinition(name: string): SectionDefinition | undefined {
  return settingsRegistry.find(({ key }) => key === name);
}

export function isSettingsSection(name: string): name is SettingsSection {
  return sectionDefinition(name) !== undefined;
}

/** Those that each who leads the company has for themselves. */
export function ownSettingsIn(section: SettingsSection): string[] {
  return sections[section].keys.flatMap(({ key, way }) =>
    way.sent !== 'nowhere' && way.whose === 'person' ? key : [],
  );
}

/** The keys of `object` that the section does not define; a free section takes any. */
export function unknownSettingKeys(section: string, object: JsonObject): string[] {
  const definition = sectionDefinition(section);
  if (definition?.free) return [];
  return Object.keys(object).filter((name) => !definition?.keys.some(({ key }) => key === name));
}

/** Without a usable time zone, this PC's own counts. */
export function buildDefaults(timezone?: string): Settings {
  const context = { timezone: resolveZone(timezone) };
  const always = settingsRegistry.filter(({ optional }) => !optional);
  const defaults: object = Object.fromEntries(always.map(({ key, keys }) => [key, defaultsOf(keys, context)]));
  return defaults as Settings;
}

function defaultsOf(keys: KeyDefinition[], context: DefaultContext): JsonObject {
  const entries = keys.map((key) => [key.key, key.keys ? defaultsOf(key.keys, context) : defaultOf(key, context)]);
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined));
}
