import { isPlainObject } from '../../../../common/json.ts';
import { settingPatterns } from '../../../../common/settings/patterns.ts';
import type { Settings, SettingsSection } from '../../../../common/settings/settings.ts';
import { type KeyDefinition, type Loosens, rejectSetting, type SectionDefinition, type Way } from './definitions.ts';

type Details = Partial<Omit<KeyDefinition, 'key' | 'way' | 'about' | 'type'>>;
type Range = { min: number; max: number };
type Test = (value: unknown) => boolean;

/** Says of a choice which words it allows, as "theme=dark", for the types alone. */
interface Allows<Choice extends string> {
  allows?: Choice;
}

type Written<Name extends SettingsSection, Key extends string, Choice extends string> = Omit<
  SectionDefinition,
  'keys'
> & {
  key: Name;
  keys: (KeyDefinition<Key> & Allows<Choice>)[];
};

/** What `Settings` has in the section beside these keys. One that is typed as any text counts for none. */
type Lacking<Name extends SettingsSection, Key> = Exclude<keyof NonNullable<Settings[Name]>, Told<Key>>;
type Told<Text> = string extends Text ? never : Text;
type Whole<Lacks> = [Lacks] extends [never] ? unknown : { lacks: Lacks };

/** The same words for the choices among the settings of the section. */
type ChoicesOf<Section> = {
  [Key in keyof Section & string]-?: Section[Key] extends infer Value extends string | undefined
    ? `${Key}=${Told<NonNullable<Value>>}`
    : never;
}[keyof Section & string];
type Differing<One, Other> = Exclude<One, Other> | Exclude<Other, One>;

/**
 * Compiles once each setting that `Settings` has in the section is defined, and each choice allows what it has there: the app
 * refuses all else.
 */
export function section<Name extends SettingsSection, Key extends string, Choice extends string>(
  definition: Written<Name, Key, Choice> &
    Whole<Lacking<Name, Key> | Differing<Told<Choice>, ChoicesOf<NonNullable<Settings[Name]>>>>,
): SectionDefinition {
  return definition;
}

/** It is about this PC: how it is reached, how it looks, a place on its disk, how far agents may go on it. */
export const stays: Way = 'stays';

/** The person's other PCs get it. */
export const sharedFreely: Way = sharedUnless(() => false);

/**
 * They get it, too. But where it lets out more money or words, a PC in Secure mode doesn't take it from others: there, an agent
 * may have set it without asking.
 */
export function sharedUnless(loosens: Loosens): Way {
  return { sent: 'alone', loosens };
}

// The same in one piece with others of their section, as earlier versions read them. For no new setting.

export const togetherFreely: Way = togetherUnless(() => false);

export function togetherUnless(loosens: Loosens): Way {
  return { sent: 'with its section', loosens };
}

/** A check that stores the value as it is. */
export function expecting(expected: string, accepts: Test): KeyDefinition['check'] {
  return (value, path) => (accepts(value) ? value : rejectSetting(path, expected));
}

export function toggle<Key extends string>(key: Key, way: Way, about: string, byDefault?: boolean): KeyDefinition<Key> {
  const check = expecting('true or false', (value) => typeof value === 'boolean');
  return { key, way, about, type: 'boolean', options: [true, false], default: byDefault, check };
}

/** Takes the list from which the type in `Settings` is made (`common/settings/choices.ts`). */
export function choice<Key extends string, Option extends string>(
  key: Key,
  way: Way,
  about: string,
  options: readonly Option[],
  byDefault?: NoInfer<Option>,
): KeyDefinition<Key> & Allows<`${Key}=${Option}`> {
  const check = expecting(options.join(' | '), isOneOf(options));
  return { key, way, about, type: 'string', options, default: byDefault, check };
}

export function wholeNumber<Key extends string>(
  key: Key,
  way: Way,
  about: string,
  details: Details & Range,
): KeyDefinition<Key> {
  const check = expecting(`an integer ${details.min}..${details.max}`, isWholeWithin(details));
  return { key, way, about, type: 'integer', check, ...details };
}

export function number<Key extends string>(
  key: Key,
  way: Way,
  about: string,
  details: Details & Range,
): KeyDefinition<Key> {
  const check = expecting(`a number ${details.min}..${details.max}`, isWithin(details));
  return { key, way, about, type: 'number', check, ...details };
}

/** One line of free text, which may be empty. */
export function text<Key extends string>(
  key: Key,
  way: Way,
  about: string,
  maxLength: number,
  details?: Details,
): KeyDefinition<Key> {
  const allowed = `text up to ${maxLength} characters`;
  return {
    key,
    way,
    about,
    type: 'string',
    allowed,
    maxLength,
    check: expecting(allowed, isLine(maxLength)),
    ...details,
  };
}

export function patterned<Key extends string>(
  key: Key,
  way: Way,
  about: string,
  pattern: RegExp,
  expected: string,
  details?: Details,
): KeyDefinition<Key> {
  const check = expecting(expected, matches(pattern));
  return { key, way, about, type: 'string', allowed: expected, pattern, check, ...details };
}

export function clockSetting<Key extends string>(
  key: Key,
  way: Way,
  about: string,
  byDefault: string,
): KeyDefinition<Key> {
  return patterned(key, way, about, settingPatterns.clock, 'a time as "HH:MM"', {
    allowed: '"HH:MM"',
    default: byDefault,
  });
}

/** From one time of day to another, maybe over midnight; null for no such hours. `inTimeWindow` reads them. */
export function hours<Key extends string>(key: Key, way: Way, about: string, ifNull: string): KeyDefinition<Key> {
  const time = { type: 'string', pattern: settingPatterns.clock.source };
  const isTime = matches(settingPatterns.clock);
  const isHours = (value: unknown) =>
    isPlainObject(value) && Object.keys(value).length === 2 && isTime(value.from) && isTime(value.to);
  return {
    key,
    way,
    about,
    type: 'object',
    allowed: `{ "from": "HH:MM", "to": "HH:MM" }, or null (${ifNull})`,
    schema: { properties: { from: time, to: time }, required: ['from', 'to'], additionalProperties: false },
    check: expecting('{ from: "HH:MM", to: "HH:MM" }', isHours),
  };
}

export function list<Key extends string>(
  key: Key,
  way: Way,
  about: string,
  members: { maxItems: number; expected: string; grows: boolean; accepts: Test; items?: object },
  details?: Details,
): KeyDefinition<Key> {
  const { maxItems, expected, grows, accepts, items } = members;
  const check = expecting(
    expected,
    (value) => Array.isArray(value) && value.length <= maxItems && value.every(accepts),
  );
  const schema = { maxItems, items: { type: 'string', ...items } };
  return { key, way, about, type: 'array', grows, allowed: expected, schema, check, ...details };
}

/** For what changes neither the PC nor what agents do. */
export function alsoOverHttp<Key extends string, Choice extends string = never>(
  keys: (KeyDefinition<Key> & Allows<Choice>)[],
): (KeyDefinition<NoInfer<Key>> & Allows<Choice>)[] {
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
