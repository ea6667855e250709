import { isPlainObject, type JsonObject } from '../../../../common/json.ts';
import type { RetentionDays } from '../../../../common/settings/settings.ts';
import { expecting, isWholeWithin, section, togetherFreely, wholeNumber } from './builders.ts';
import { type KeyDefinition, rejectSetting } from './definitions.ts';

const dayRange = { min: 0, max: 3650 };

const deleted: Record<keyof RetentionDays, string> = {
  traceDays: "The single steps of the agents' finished runs",
  historyDays: 'Earlier versions of what the agents know',
};
const names = Object.keys(deleted);

export const lifecycle = section({
  key: 'lifecycle',
  title: 'Old data – what is deleted after a while',
  optional: true,
  keys: [
    {
      key: 'retention',
      way: togetherFreely,
      about: 'How long records are kept',
      type: 'object',
      keys: Object.entries(deleted).map(([key, about]) => days(key, about)),
      check: (value, path) =>
        isPlainObject(value) ? onlyKeys(value, path, names, names.join(' or ')) : rejectSetting(path, 'an object'),
    },
  ],
  check: (section) => void onlyKeys(section, 'lifecycle', ['retention'], 'a known key'),
});

function days(key: string, about: string): KeyDefinition {
  const check = expecting(`whole days ${dayRange.min}..${dayRange.max}`, isWholeWithin(dayRange));
  return wholeNumber(key, togetherFreely, about, { ...dayRange, allowed: 'days, 0 = for ever', default: 0, check });
}

function onlyKeys(object: JsonObject, path: string, known: string[], expected: string): JsonObject {
  const other = Object.keys(object).find((key) => !known.includes(key));
  return other === undefined ? object : rejectSetting(`${path}.${other}`, expected);
}
