import { isPlainObject, type JsonObject } from '../../../../common/json.ts';
import type { Settings } from '../../../../common/settings/settings.ts';
import { capitalized, oneLine } from '../../../../common/text/cut-text.ts';
import type { HeldSections } from '../apply-settings-data.ts';
import { type DefaultContext, defaultOf, type KeyDefinition } from '../registry/definitions.ts';
import { isSettingsSection, settingsRegistry } from '../registry/registry.ts';

const header = `// Tamsel settings: every setting of the app with its current value.
// Above each key: what it does, the allowed values and the default. Change a value and save; the app applies it
// within a second. An invalid value is not applied (the last good value stays) and a short notice says why.
// null means the default. The app writes this file again after each change, so these lines stay current.`;

const step = '  ';
const maxCompactLength = 100;

export const schemaFileName = 'settings.schema.json';

/** The text of settings.json. A held section shows the person's own values, and above them why they do not count. */
export function renderSettingsFile(
  settings: Settings,
  context: DefaultContext,
  held: HeldSections = new Map(),
  details: ReadonlyMap<string, string> = new Map(),
): string {
  // The reason may quote a name from the file, and a line break in it would end the comment.
  const notApplied = (name: string) =>
    `Not applied (${oneLine(details.get(name) ?? 'an invalid value')}) – the last good values are used until this is fixed.`;

  const sections = settingsRegistry.map(({ key, title, notes = [], keys }) => {
    const isHeld = held.has(key);
    const value = isHeld ? held.get(key) : (settings[key] ?? {});
    const text = isPlainObject(value) ? renderKeys(keys, value, step, { context, isHeld }) : formatValue(value, step);
    return entry(step, [title, ...notes, ...(isHeld ? [notApplied(key)] : [])], key, text);
  });
  const strangers = [...held]
    .filter(([name]) => !isSettingsSection(name))
    .map(([name, raw]) => entry(step, [notApplied(name)], name, formatValue(raw, step)));
  const entries = [entry(step, [], '$schema', `"./${schemaFileName}"`), ...sections, ...strangers];
  return `${header}\n{\n${entries.join(',\n\n')}\n}\n`;
}

function renderKeys(
  keys: KeyDefinition[],
  object: JsonObject,
  outer: string,
  how: { context: DefaultContext; isHeld: boolean },
): string {
  const indent = outer + step;
  const defined = keys
    .filter(({ key }) => !how.isHeld || object[key] !== undefined)
    .map((definition) => {
      const value = object[definition.key];
      const text =
        definition.keys && (value === undefined || isPlainObject(value))
          ? renderKeys(definition.keys, value ?? {}, indent, how)
          : formatValue(value === undefined ? defaultOf(definition, how.context) : value, indent);
      return entry(indent, [describeKey(definition, how.context)], definition.key, text);
    });
  const others = Object.entries(object)
    .filter(([name, value]) => value !== undefined && !keys.some(({ key }) => key === name))
    .map(([name, value]) => entry(indent, [], name, formatValue(value, indent)));
  const entries = [...defined, ...others];
  return entries.length === 0 ? '{}' : `{\n${entries.join(',\n')}\n${outer}}`;
}

function entry(indent: string, comments: string[], name: string, value: string): string {
  const lines = [...comments.map((comment) => `// ${comment}`), `${JSON.stringify(name)}: ${value}`];
  return lines.map((line) => indent + line).join('\n');
}

/** The JSON Schema with which an editor checks and completes settings.json. There, null means the default of any key. */
export function renderSettingsSchema(context: DefaultContext): string {
  const sections = settingsRegistry.map(({ key, title, keys, free }) => [
    key,
    { description: title, ...objectSchema(keys, context), additionalProperties: free ?? false },
  ]);
  const schema = {
    $schema: 'http://json-schema.org/draft-07/schema#',
    title: 'Tamsel settings',
    description:
      'Every setting of the app (settings.json beside this file). The app writes this file from the same definitions as the comments in settings.json.',
    allowComments: true,
    allowTrailingCommas: true,
    type: 'object',
    properties: {
      $schema: { type: 'string', description: 'This JSON Schema (written by the app).' },
      ...Object.fromEntries(sections),
    },
    additionalProperties: false,
  };
  return `${JSON.stringify(schema, null, 2)}\n`;
}

function objectSchema(keys: KeyDefinition[], context: DefaultContext): JsonObject {
  const properties = Object.fromEntries(keys.map((definition) => [definition.key, keySchema(definition, context)]));
  return { type: ['object', 'null'], properties, additionalProperties: false };
}

function keySchema(definition: KeyDefinition, context: DefaultContext): JsonObject {
  const description = describeKey(definition, context);
  if (definition.keys) return { description, ...objectSchema(definition.keys, context) };
  return {
    description,
    type: [definition.type, 'null'],
    ...optionsSchema(definition),
    minimum: definition.min,
    maximum: definition.max,
    maxLength: definition.maxLength,
    pattern: definition.pattern?.source,
    ...definition.schema,
    default: defaultOf(definition, context) ?? null,
  };
}

function optionsSchema({ type, options }: KeyDefinition): JsonObject {
  if (!options || type === 'boolean') return {};
  if (type === 'array') return { items: { enum: options }, uniqueItems: true };
  return { enum: [...options, null] };
}

/** What the key does, what is allowed and its default: the comment in settings.json and the schema's description. */
function describeKey(definition: KeyDefinition, context: DefaultContext): string {
  const ofThisPc = typeof definition.default === 'function' ? ' (this PC)' : '';
  const byDefault = definition.keys ? '' : `Default: ${shown(defaultOf(definition, context))}${ofThisPc}`;
  return [definition.about, allowedValues(definition), byDefault].filter(Boolean).join('. ');
}

function allowedValues({ type, options, min, max, allowed = '' }: KeyDefinition): string {
  if (type === 'number' || type === 'integer') return `From ${min} to ${max}${allowed && ` (${allowed})`}`;
  if (!options) return capitalized(allowed);
  return type === 'array' ? `Any of: ${options.map(shown).join(', ')}` : `Options: ${options.map(shown).join(' | ')}`;
}

function shown(value: unknown): string {
  return typeof value === 'string' && value !== '' ? value : compactValue(value);
}

/** On one line when that is short; else over several, which continue at `indent`. */
function formatValue(value: unknown, indent: string): string {
  const compact = compactValue(value);
  if (compact.length <= maxCompactLength) return compact;
  return JSON.stringify(value, null, 2).replaceAll('\n', `\n${indent}`);
}

function compactValue(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(compactValue).join(', ')}]`;
  if (!isPlainObject(value)) return JSON.stringify(value ?? null);
  const members = Object.entries(value)
    .filter(([, member]) => member !== undefined)
    .map(([name, member]) => `${JSON.stringify(name)}: ${compactValue(member)}`);
  return members.length === 0 ? '{}' : `{ ${members.join(', ')} }`;
}
