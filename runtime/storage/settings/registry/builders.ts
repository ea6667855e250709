import { settingPatterns } from '../../../../common/settings/patterns.ts';
import type { Settings, SettingsSection } from '../../../../common/settings/settings.ts';
import { rejectSetting } from '../reject-setting.ts';
import type { KeyDefinition, SectionDefinition } from './definitions.ts';

type Details = Partial<Omit<KeyDefinition, 'key' | 'about' | 'type'>>;
type Range = { min: number; max: number };
type Test = (value: unknown) => boolean;

type Written<Name extends SettingsSection, Key extends string> = Omit<SectionDefinition, 'keys'> & {
  key: Name;
  keys: KeyDefinition<Key>[];
};

/** What `Settings` has in the section beside these keys. One that is typed as any text counts for none. */
type Lacking<Name extends SettingsSection, Key> = Exclude<
  keyof NonNullable<Settings[Name]>,
  string extends Key ? never : Key
>;
type Whole<Lacks> = [Lacks] extends [never] ? unknown : { lacks: Lacks };

/** Compiles once each setting that `Settings` has in the section is defined: the app refuses all others. */
export function section<Name extends SettingsSection, Key extends string>(
  definition: Written<Name, Key> & Whole<Lacking<Name, Key>>,
): SectionDefinition {
  return definition;
}

/** A check that stores the value as it is. */
export function expecting(expected: string, accepts: Test): KeyDefinition['check'] {
  return (value, path) => (accepts(value) ? value : rejectSetting(path, expected));
}

export function toggle<Key extends string>(key: Key, about: string, byDefault?: boolean): KeyDefinition<Key> {
  const check = expecting('true or false', (value) => typeof value === 'boolean');
  return { key, about, type: 'boolean', options: [true, false], default: byDefault, check };
}

export function choice<Key extends string>(
  key: Key,
  about: string,
  options: readonly string[],
  byDefault?: string,
): KeyDefinition<Key> {
  const check = expecting(options.join(' | '), isOneOf(options));
  return { key, about, type: 'string', options, default: byDefault, check };
}

export function wholeNumber<Key extends string>(key: Key, about: string, details: Details & Range): KeyDefinition<Key> {
  const check = expecting(`an integer ${details.min}..${details.max}`, isWholeWithin(details));
  return { key, about, type: 'integer', check, ...details };
}

export function number<Key extends string>(key: Key, about: string, details: Details & Range): KeyDefinition<Key> {
  const check = expecting(`a number ${details.min}..${details.max}`, isWithin(details));
  return { key, about, type: 'number', check, ...details };
}

/** One line of free text, which may be empty. */
export function text<Key extends string>(
  key: Key,
  about: string,
  maxLength: number,
  details?: Details,
): KeyDefinition<Key> {
  const allowed = `text up to ${maxLength} characters`;
  return { key, about, type: 'string', allowed, maxLength, check: expecting(allowed, isLine(maxLength)), ...details };
}

export function patterned<Key extends string>(
  key: Key,
  about: string,
  pattern: RegExp,
  expected: string,
  details?: Details,
): KeyDefinition<Key> {
  const check = expecting(expected, matches(pattern));
  return { key, about, type: 'string', allowed: expected, pattern, check, ...details };
}

export function clockSetting<Key extends string>(key: Key, about: string, byDefault: string): KeyDefinition<Key> {
  return patterned(key, about, settingPatterns.clock, 'a time as "HH:MM"', { allowed: '"HH:MM"', default: byDefault });
}

export function list<Key extends string>(
  key: Key,
  about: string,
  members: { maxItems: number; expected: string; accepts: Test; items?: object },
  details?: Details,
): KeyDefinition<Key> {
  const { maxItems, expected, accepts, items } = members;
  const check = expecting(
    expected,
    (value) => Array.isArray(value) && value.length <= maxItems && value.every(accepts),
  );
  const schema = { maxItems, items: { type: 'string', ...items } };
  return { key, about, type: 'array', allowed: expected, schema, check, ...details };
}

/** For what changes neither the PC nor what agents do. */
export function alsoOverHttp<Key extends string>(keys: KeyDefinition<Key>[]): KeyDefinition<NoInfer<Key>>[] {
  return keys.map((definition) => ({ ...definition, overHttp: true }));
}

export function isOneOf(options: readonly unknown[]): Test {
  return (value) => options.includes(value);
}

export function matches(pattern: RegExp): Test {
  return (value) => typeof value === 'string' && pattern.test(value);
}

export function isLine(maxLength: number): Test {
  return (value) => typeof value === 'string' && value.length <= maxLength && !/[\x00-\x1f]/.test(value);
}

export function isWords(maxLength: number): Test {
  return (value) => isLine(maxLength)(value) && matches(/\S/)(value);
}

export function isWholeWithin(range: Range): Test {
  return (value) => Number.isInteger(value) && isWithin(range)(value);
}

function isWithin({ min, max }: Range): Test {
  return (value) => typeof value === 'number' && value >= min && value <= max;
}
