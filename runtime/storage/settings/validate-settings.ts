import { isGiven, isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { Settings, SettingsSection } from '../../../common/settings/settings.ts';
import { type KeyDefinition, rejectSetting, type SectionDefinition } from './registry/definitions.ts';
import { isSettingsSection, settingsRegistry, unknownSettingKeys } from './registry/registry.ts';

/** Decides which of several bad settings a refusal names, so it does not follow the order of the file. */
const checkOrder = Object.keys({
  apps: 0,
  profile: 0,
  preferences: 0,
  notifications: 0,
  voice: 0,
  routing: 0,
  providers: 0,
  onboarding: 0,
  feedback: 0,
  library: 0,
  usage: 0,
  ai: 0,
  security: 0,
  pwa: 0,
  devices: 0,
  pointer: 0,
  calls: 0,
  lifecycle: 0,
  day: 0,
  calendar: 0,
} satisfies Record<SettingsSection, 0>);

const sectionsToCheck = settingsRegistry.toSorted((a, b) => checkOrder.indexOf(a.key) - checkOrder.indexOf(b.key));

/** The shape of a change: known sections, each an object of known keys. Its values are checked once it is merged. */
export function checkSettingsPatch(patch: unknown): asserts patch is JsonObject {
  if (!isPlainObject(patch)) rejectSetting('(root)', 'an object');
  for (const [name, section] of Object.entries(patch)) {
    if (!isSettingsSection(name)) rejectSetting(name, 'a known settings section');
    if (!isPlainObject(section)) rejectSetting(name, 'an object');
    const [unknown] = unknownSettingKeys(name, section);
    if (unknown !== undefined) rejectSetting(`${name}.${unknown}`, 'a known key');
  }
}

/** Throws at the first bad setting. On its way it brings values into their stored form, in place. */
export function validateSettings(settings: unknown): asserts settings is Settings {
  if (!isPlainObject(settings)) rejectSetting('(root)', 'an object');
  for (const definition of sectionsToCheck) validateSection(definition, settings[definition.key]);
}

export function validateSection(definition: SectionDefinition, section: unknown): void {
  const { key, keys, optional = false, expected = 'an object' } = definition;
  if (section === undefined && optional) return;
  if (!isPlainObject(section)) rejectSetting(key, expected);
  validateKeys(keys, section, key, optional);
  definition.check?.(section);
}

function validateKeys(keys: KeyDefinition[], object: JsonObject, parentPath: string, optional: boolean): void {
  for (const definition of keys) {
    const value = object[definition.key];
    if (!isGiven(value) && (optional || definition.default === undefined)) {
      delete object[definition.key];
      continue;
    }
    const path = `${parentPath}.${definition.key}`;
    const stored = definition.check(value, path);
    if (definition.keys && isPlainObject(stored)) validateKeys(definition.keys, stored, path, optional);
    object[definition.key] = stored;
  }
}
