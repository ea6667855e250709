import { isPlainObject } from '../../../../common/json.ts';
import { settingPatterns } from '../../../../common/settings/patterns.ts';
import type { FieldsOf, Settings, SettingsSection } from '../../../../common/settings/settings.ts';
import {
  type Brake,
  type KeyDefinition,
  type Loosens,
  rejectSetting,
  type SectionDefinition,
  type Way,
} from './definitions.ts';

type Details = Partial<Omit<KeyDefinition, 'key' | 'way' | 'about' | 'type'>>;
type Range = { min: number; max: number };
type Test = (value: unknown) => boolean;

/** Says for the types alone which words a choice allows, as "theme=dark", and which fields an object has, as "floor.mode". */
interface Allows<Inner extends string> {
  allows?: Inner;
}

type Written<Name extends SettingsSection, Key extends string, Inner extends string> = Omit<
  SectionDefinition,
  'keys'
> & {
  key: Name;
  keys: (KeyDefinition<Key> & Allows<Inner>)[];
};

/** What `Settings` has in the section beside these keys. One that is typed as any text counts for none. */
type Lacking<Name extends SettingsSection, Key> = Exclude<keyof NonNullable<Settings[Name]>, Told<Key>>;
type Told<Text> = string extends Text ? never : Text;
type Whole<Lacks> = [Lacks] extends [never] ? unknown : { lacks: Lacks };

/** The same of what `Settings` has in the section. */
type InnerOf<Section> = {
  [Key in keyof Section & string]-?: InnerOfValue<Key, NonNullable<Section[Key]>>;
}[keyof Section & string];
type InnerOfValue<Key extends string, Value> = Value extends string
  ? `${Key}=${Told<Value>}`
  : [FieldsOf<Value>] extends [never]
    ? never
    : `${Key}.${FieldsOf<Value> | InnerOf<Value>}`;
type Differing<One, Other> = Exclude<One, Other> | Exclude<Other, One>;

/**
 * Compiles once each setting that `Settings` has in the section is defined, with the fields of its objects, and each choice
 * allows what it has there: the app refuses all else.
 */
export function section<Name extends SettingsSection, Key extends string, Inner extends string>(
  definition: Written<Name, Key, Inner> &
    Whole<Lacking<Name, Key> | Differing<Told<Inner>, InnerOf<NonNullable<Settings[Name]>>>>,
): SectionDefinition {
  return definition;
}

// Each setting has one of these ways, which says whose it is: this PC's ("stays"), the company's ("shared") or the person's
// ("own"), of which each who leads the company has theirs on all their PCs. "Freely": in Trust AI mode, agents change it by
// themselves, in whatever direction. What holds them back belongs into the section `security`, which only the person changes,
// or is a brake ("unless").

/** It is about this PC: how it is reached, how it looks, a place on its disk. */
export const staysFreely: Way = { sent: 'nowhere' };

/** So is this, and an agent that loosens the brake needs what holds for money or for words. */
export function staysUnless(on: Brake['on'], loosens: Loosens): Way {
  return { sent: 'nowhere', brake: { on, loosens } };
}

/** Whoever asks for somebody's who may sit at another PC takes `settingsOf`. */
export const ownFreely: Way = { sent: 'alone', whose: 'person' };

/** All PCs of the company get it. */
export const sharedFreely: Way = { sent: 'alone', whose: 'company' };

/** They get it, too. But a PC in Secure mode takes no loosened brake from others: there, an agent may have set it without asking. */
export function sharedUnless(on: Brake['on'], loosens: Loosens) {
  return { sent: 'alone', whose: 'company', brake: { on, loosens } } satisfies Way;
}

// The same in one piece with others of their section, as earlier versions read them. For no new setting.

export const ownAsBefore: Way = { sent: 'with its section', whose: 'person' };

export const asBeforeFreely: Way = { sent: 'with its section', whose: 'company' };

export function asBeforeUnless(on: Brake['on'], loosens: Loosens): Way {
  return { ...sharedUnless(on, loosens), sent: 'with its section' };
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
export function hours<Key extends string>(
  key: Key,
  way: Way,
  about: string,
  ifNull: string,
): KeyDefinition<Key> & Allows<`${Key}.from` | `${Key}.to`> {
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

/** An object with settings of its own, which go one way together. `check` refuses any other field. */
export function group<Key extends string, Field extends string, Inner extends string = never>(
  key: Key,
  way: Way,
  about: string,
  fieldsOn: (way: Way) => (KeyDefinition<Field> & Allows<Inner>)[],
  check: (value: unknown, path: string, names: readonly string[]) => unknown,
): KeyDefinition<Key> & Allows<`${Key}.${Field | Inner}`> {
  const keys = fieldsOn(way);
  const names = keys.map((field) => field.key);
  return { key, way, about, type: 'object', keys, check: (value, path) => check(value, path, names) };
}

/** For what changes neither the PC nor what agents do. */
export function alsoOverHttp<Key extends string, Inner extends string = never>(
  keys: (KeyDefinition<Key> & Allows<Inner>)[],
): (KeyDefinition<NoInfer<Key>> & Allows<Inner>)[] {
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
