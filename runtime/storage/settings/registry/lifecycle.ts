import { isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { defaultRetention, type RetentionDays } from '../../../../common/settings/settings.ts';
import { asBeforeFreely, expecting, group, isWholeWithin, section, wholeNumber } from './builders.ts';
import { type KeyDefinition, rejectSetting, type Way } from './definitions.ts';

const dayRange = { min: 0, max: 3650 };

export const lifecycle = section({
  key: 'lifecycle',
  title: 'Old data – what is deleted after a while',
  optional: true,
  keys: [
    group(
      'retention',
      asBeforeFreely,
      'How long records are kept',
      (way) => [
        days('traceDays', way, "The single steps of the agents' finished runs"),
        days('historyDays', way, 'Earlier versions of what the agents know'),
      ],
      (value, path, names) =>
        isPlainObject(value) ? onlyKeys(value, path, names, names.join(' or ')) : rejectSetting(path, 'an object'),
    ),
  ],
  check: (section) => void onlyKeys(section, 'lifecycle', ['retention'], 'a known key'),
});

function days<Key extends keyof RetentionDays>(key: Key, way: Way, about: string): KeyDefinition<Key> {
  const check = expecting(`whole days ${dayRange.min}..${dayRange.max}`, isWholeWithin(dayRange));
  return wholeNumber(key, way, about, {
    ...dayRange,
    allowed: 'days, 0 = for ever',
    default: defaultRetention[key],
    check,
  });
}

function onlyKeys(object: JsonObject, path: string, known: readonly string[], expected: string): JsonObject {
  const other = Object.keys(object).find((key) => !known.includes(key));
  return other === undefined ? object : rejectSetting(`${path}.${other}`, expected);
}
