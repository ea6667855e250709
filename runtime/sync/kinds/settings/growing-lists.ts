import type { JsonObject } from '../../../../common/json.ts';

/** To these lists agents and people add on every PC, so each entry is a setting of its own while they travel. */
const growing = ['vocabulary', 'declinedLogins'];
const mark = '\n';

export function spread(values: JsonObject): JsonObject {
  const settings = Object.entries(values).flatMap(([name, value]): [string, unknown][] =>
    growing.includes(name) && Array.isArray(value)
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
