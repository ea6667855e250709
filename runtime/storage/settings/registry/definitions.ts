import { OstrelError } from '../../../../common/errors.ts';
import type { JsonObject } from '../../../../common/json.ts';
import type { SettingsSection } from '../../../../common/settings/settings.ts';

/** What the defaults that differ from PC to PC are made from. */
export interface DefaultContext {
  timezone: string;
}

type Scalar = string | number | boolean;

/** One setting: its comment in settings.json, its entry in the schema, its default, its check and its way to other PCs. */
export type KeyDefinition<Key extends string = string> = KeyDetails<Key> &
  (
    | { type: 'string' | 'boolean' | 'integer' | 'number' | 'object' }
    /** To a list that grows, agents and people add on every PC. Of another one, the later state replaces the earlier. */
    | { type: 'array'; grows: boolean }
  );

/** How a setting gets to other PCs, and what an agent may loosen by it; `builders.ts` has them all. */
export type Way = {
  /** Nothing where agents may change it as they like. */
  brake?: Brake;
} & (
  | { sent: 'nowhere' }
  /** The company has one for all who lead it, and of the person's each of them has their own. */
  | { sent: 'alone' | 'with its section'; whose: 'company' | 'person' }
);

/** It holds back money, or words that would leave the company. */
export interface Brake {
  on: 'money' | 'words';
  loosens: Loosens;
}

/** Whether the value lets out more than the one that holds on this PC. For none, each is the default. */
export type Loosens = (value: unknown, here: unknown) => boolean;

interface KeyDetails<Key extends string> {
  key: Key;
  way: Way;
  /** One sentence for the owner, without the full stop. */
  about: string;
  /** The allowed values; of a list, the allowed members. */
  options?: readonly Scalar[];
  /** Without one the key may be absent. */
  default?: Scalar | readonly Scalar[] | ((context: DefaultContext) => Scalar);
  min?: number;
  max?: number;
  /** The allowed values in words, where the options do not say them. */
  allowed?: string;
  maxLength?: number;
  pattern?: RegExp;
  /** Further members of the key's JSON Schema. */
  schema?: JsonObject;
  keys?: KeyDefinition[];
  /** May be changed over plain http, where anybody on the network may listen in or speak; by default it may not. */
  overHttp?: true;
  /** Gives the value in the form in which it is stored, or refuses it with `rejectSetting`. */
  check(value: unknown, path: string): unknown;
}

export interface SectionDefinition {
  key: SettingsSection;
  title: string;
  notes?: string[];
  /** Absent from the defaults, and stored only with the keys that differ from theirs. */
  optional?: boolean;
  /** Any key is allowed, and each value follows this JSON Schema. */
  free?: JsonObject;
  keys: KeyDefinition[];
  /** What the section must be, where "an object" does not say it. */
  expected?: string;
  /** For what no single key can tell; runs after the keys' own checks. */
  check?(section: JsonObject): void;
}

export function defaultOf(definition: KeyDefinition, context: DefaultContext): unknown {
  return typeof definition.default === 'function' ? definition.default(context) : structuredClone(definition.default);
}

/** The setting's brake, if it holds back less with this value than with the one here. */
export function loosenedBrake(setting: KeyDefinition, value: unknown, here: unknown): Brake | undefined {
  const { way, default: byDefault } = setting;
  const [next, now] = [value ?? byDefault, here ?? byDefault];
  return next !== now && way.brake?.loosens(next, now) ? way.brake : undefined;
}

export function rejectSetting(path: string, expected: string): never {
  throw new OstrelError('bad_request', `Invalid setting ${path}: expected ${expected}.`, { details: { path } });
}
