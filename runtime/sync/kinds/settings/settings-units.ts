import { asObject, type JsonObject, ownValue } from '../../../../common/json.ts';
import type { Settings, SettingsSection } from '../../../../common/settings/settings.ts';
import type { KeyDefinition, SectionDefinition } from '../../../storage/settings/registry/definitions.ts';
import { sectionDefinition, settingsRegistry } from '../../../storage/settings/registry/registry.ts';

/** Settings that travel as one. */
export interface SettingsUnit {
  key: string;
  section: SettingsSection;
  /** The one key whose bare value travels; else an object does. */
  single?: string;
  /** Whether this version of the app has such a key in it. */
  holds(name: string): boolean;
}

export const settingsUnits: ReadonlyMap<string, SettingsUnit> = new Map(
  settingsRegistry.flatMap(unitsOf).map((unit) => [unit.key, unit]),
);

function unitsOf({ key: section, free, keys }: SectionDefinition): SettingsUnit[] {
  if (free) return [{ key: section, section, holds: () => true }];
  const going = (sent: 'alone' | 'with its section') =>
    keys.flatMap(({ key, way }) => (way !== 'stays' && way.sent === sent ? key : []));
  const [group, alone] = [going('with its section'), going('alone')];
  return [
    ...(group.length > 0 ? [{ key: section, section, holds: (name: string) => group.includes(name) }] : []),
    ...alone.map((single) => ({
      key: `${section}.${single}`,
      section,
      single,
      holds: (name: string) => name === single,
    })),
  ];
}

/** A unit of a newer version of the app: kept until this one knows it. */
export function isOfNewerApp(key: string): boolean {
  const [section = '', name = ''] = key.split('.');
  if (!/^[a-z][a-zA-Z\d]{0,40}(\.[a-zA-Z]\w{0,60})?$/.test(key) || settingsUnits.has(key)) return false;
  const known = sectionDefinition(section);
  return !known || (!staysWhole(known) && !known.keys.some(({ key }) => key === name));
}

/** Whatever a newer version adds to such a section is about one PC, too. */
function staysWhole({ free, keys }: SectionDefinition): boolean {
  return !free && keys.every(({ way }) => way === 'stays');
}

/** No agent of a PC in a milder mode may set that for one in Secure mode. */
export function isLoosening({ section }: SettingsUnit, name: string, value: unknown, here: unknown): boolean {
  const setting = settingIn(section, settingOf(name));
  if (!setting || setting.way === 'stays') return false;
  return setting.way.loosens(value ?? setting.default, here ?? setting.default);
}

/** What `settings.update` takes to change the section's values from the ones into the others. */
export function patchFor({ section }: SettingsUnit, before: JsonObject, after: JsonObject): JsonObject {
  return { [section]: replacing(gathered(before), gathered(after)) };
}

/** A patch merges objects key by key, so what the new value lacks has to go by name. */
function replacing(current: unknown, next: unknown): unknown {
  const [before, after] = [asObject(current), asObject(next)];
  if (before !== current || after !== next) return next;
  const names = [...new Set([...Object.keys(before), ...Object.keys(after)])];
  return Object.fromEntries(
    names.map((name) => [name, replacing(ownValue(before, name), ownValue(after, name) ?? null)]),
  );
}

export function valuesOf(settings: Settings, unit: SettingsUnit): JsonObject {
  const values = Object.entries(asObject(settings[unit.section]));
  return spread(unit, Object.fromEntries(values.filter(([name]) => unit.holds(name))));
}

const mark = '\n';

/** Each entry of a growing list by itself. */
export function spread({ section }: SettingsUnit, values: JsonObject): JsonObject {
  const settings = Object.entries(values).flatMap(([name, value]): [string, unknown][] => {
    const setting = settingIn(section, name);
    return setting?.type === 'array' && setting.grows && Array.isArray(value)
      ? value.map((entry) => [`${name}${mark}${entry}`, true])
      : [[name, value]];
  });
  return Object.fromEntries(settings);
}

/** The entries as a list again, in their order. */
export function gathered(settings: JsonObject): JsonObject {
  const values: JsonObject = {};
  for (const [name, value] of Object.entries(settings)) {
    const [list = '', entry] = name.split(mark);
    if (entry === undefined) values[name] = value;
    else values[list] = [...((values[list] as string[] | undefined) ?? []), entry];
  }
  return values;
}

/** Only a list that grows has entries of its own. */
export function isEntryOrSetting({ section }: SettingsUnit, name: string): boolean {
  const setting = settingIn(section, settingOf(name));
  return !name.includes(mark) || (setting?.type === 'array' && setting.grows);
}

/** The setting that an entry belongs to. */
export function settingOf(name: string): string {
  return name.split(mark)[0] ?? name;
}

function settingIn(section: SettingsSection, name: string): KeyDefinition | undefined {
  return sectionDefinition(section)?.keys.find(({ key }) => key === name);
}
