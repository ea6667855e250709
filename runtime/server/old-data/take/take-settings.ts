import { join } from 'node:path';
import { isPlainObject, tryParseJson } from '../../../../common/json.ts';
import { stripJsonComments } from '../../../../common/settings/parse-settings-text.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { readTextFile } from '../../../../machine/files/read-text-file.ts';
import { dataEntries } from '../../../storage/data-entries.ts';
import type { SettingsStore } from '../../../storage/settings/settings-store.ts';

/** With the value that says the person has not chosen here yet. */
const personalKeys: [section: string, key: string, untouched?: unknown][] = [
  ['profile', 'name'],
  ['profile', 'company'],
  ['profile', 'notes'],
  ['profile', 'language', 'en'],
  ['preferences', 'theme', 'system'],
  ['preferences', 'enterSends', true],
];

/** Gives the keys that were taken over. */
export function takeSettings(settings: SettingsStore, oldFolder: string): string[] {
  const read = readTextFile(join(oldFolder, dataEntries.settings), { maxBytes: mebibyte });
  const old = read.kind === 'ok' ? tryParseJson(stripJsonComments(read.text)) : undefined;
  return personalKeys.flatMap(([section, key, untouched]) => {
    const [value, current] = [settingIn(old, section, key), settingIn(settings.get(), section, key)];
    if (value === undefined || value === current || (current !== undefined && current !== untouched)) return [];
    try {
      settings.update({ [section]: { [key]: value } });
      return `${section}.${key}`;
    } catch {
      return [];
    }
  });
}

/** Null and the empty text count as not set. */
function settingIn(settings: unknown, section: string, key: string): unknown {
  const values = isPlainObject(settings) ? settings[section] : undefined;
  const value = isPlainObject(values) ? values[key] : undefined;
  return value === null || value === '' ? undefined : value;
}
