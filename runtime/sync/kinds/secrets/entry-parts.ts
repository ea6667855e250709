import { dropUndefined } from '../../../../common/columns.ts';
import { asObject, asObjects, asText, type JsonObject } from '../../../../common/json.ts';
import type { Prints } from '../change-times.ts';
import { type Dated, type DatedValues, isLater, isUnset } from '../dated-values.ts';
import type { Entry } from './read-entry.ts';

const facts = ['label', 'description', 'tags', 'source', 'route'];
const fieldMark = 'field ';

/** What of an entry changes by itself: each fact, each field of a group, and the value of a secret that stands alone. */
export function partsOf(state: JsonObject, changedAt: number): DatedValues {
  const { at, group, kind, value } = state;
  const times = at === undefined ? undefined : asObject(at);
  const named: [string, unknown][] = [
    ...facts.map((name): [string, unknown] => [name, state[name]]),
    ...(group
      ? asObjects(state.fields).map((field): [string, unknown] => [fieldMark + asText(field.id), field])
      : [['value', { kind, value }] as [string, unknown]]),
  ];
  const values = Object.fromEntries(named);
  const names = new Set([...Object.keys(values), ...Object.keys(times ?? {})]);
  return Object.fromEntries(
    [...names].flatMap((name): [string, Dated][] => {
      const time = times ? Number(times[name]) : changedAt;
      return Number.isSafeInteger(time) ? [[name, { value: values[name] ?? null, at: time }]] : [];
    }),
  );
}

/** Of two fields that got one name on two PCs, the later counts. */
export function withoutTwins(parts: DatedValues): DatedValues {
  const kept = { ...parts };
  const fields = Object.entries(parts).filter(([name, { value }]) => name.startsWith(fieldMark) && value !== null);
  for (const [name, dated] of fields) {
    const isTwin = ([other, { value }]: [string, Dated]) =>
      other !== name && asObject(value).field === asObject(dated.value).field;
    const later = fields.find((field) => isTwin(field) && isLater(field[1], dated))?.[1];
    if (later) kept[name] = { value: null, at: Math.max(later.at, dated.at + 1) };
  }
  return kept;
}

/** `state` with these parts in it. */
export function withParts({ group, kind }: JsonObject, parts: DatedValues): JsonObject {
  const given = Object.entries(parts).filter(([, { value }]) => value !== null);
  const fields = given.flatMap(([name, { value }]) => (name.startsWith(fieldMark) ? asObject(value) : []));
  const told = given.filter(([name]) => facts.includes(name)).map(([name, { value }]) => [name, value]);
  return { group, kind, ...Object.fromEntries(told), ...(group ? { fields } : asObject(parts.value?.value)) };
}

/** Values are told apart by what seals them. */
export function printsOf({ group, rows }: Entry, state: JsonObject): Prints {
  const told = facts.map((name) => [name, isUnset(state[name]) ? '' : JSON.stringify(state[name])]);
  const sealed = rows.map(({ id, field, kind, cipher }) => [
    group ? fieldMark + id : 'value',
    `${field ?? ''} ${kind} ${cipher ? Buffer.from(cipher).toString('base64') : ''}`,
  ]);
  return dropUndefined(Object.fromEntries([...told, ...sealed]));
}
