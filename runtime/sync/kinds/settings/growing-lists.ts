import { type JsonObject, ownValue } from '../../../../common/json.ts';
import type { Settings, SettingsSection } from '../../../../common/settings/settings.ts';

/** The keys of these values that hold lists. */
type ListIn<Values> = {
  [Key in keyof Values]-?: NonNullable<Values[Key]> extends readonly unknown[] ? Key : never;
}[keyof Values];

/** `security` and `devices` stay on their PC. */
type ListSetting = {
  [Section in Exclude<SettingsSection, 'security' | 'devices'>]: ListIn<NonNullable<Settings[Section]>>;
}[Exclude<SettingsSection, 'security' | 'devices'>];

/**
 * To the lists that grow, agents and people add on every PC, so each entry is a setting of its own while they travel. Of the
 * others, the later one stays as a whole.
 */
const waysOfLists = {
  vocabulary: 'grows',
  declinedLogins: 'grows',
  navOrder: 'whole',
  pushFor: 'whole',
  stopWords: 'whole',
  resumeWords: 'whole',
  googleBlocks: 'whole',
} as const satisfies Record<ListSetting, 'grows' | 'whole'>;
const mark = '\n';

export function spread(values: JsonObject): JsonObject {
  const settings = Object.entries(values).flatMap(([name, value]): [string, unknown][] =>
    ownValue(waysOfLists, name) === 'grows' && Array.isArray(value)
      ? value.map((entry) => [`${name}${mark}${entry}`, true])
      : [[name, value]],
  );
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

/** The setting that an entry belongs to. */
export function settingOf(name: string): string {
  return name.split(mark)[0] ?? name;
}
