import type { JsonObject } from '../../../../common/json.ts';
import { type DefaultContext, defaultOf, type KeyDefinition } from '../registry/definitions.ts';
import { settingsRegistry } from '../registry/registry.ts';
import { describeKey } from './describe-key.ts';

export const schemaFileName = 'settings.schema.json';

/** The JSON Schema with which an editor checks and completes settings.json. */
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
  return { type: 'object', properties, additionalProperties: false };
}

function keySchema(definition: KeyDefinition, context: DefaultContext): JsonObject {
  const description = describeKey(definition, context);
  if (definition.keys) return { description, ...objectSchema(definition.keys, context) };
  const byDefault = defaultOf(definition, context) ?? null;
  return {
    description,
    type: byDefault === null ? [definition.type, 'null'] : definition.type,
    ...optionsSchema(definition),
    minimum: definition.min,
    maximum: definition.max,
    maxLength: definition.maxLength,
    pattern: definition.pattern?.source,
    ...definition.schema,
    default: byDefault,
  };
}

function optionsSchema({ type, options, default: byDefault }: KeyDefinition): JsonObject {
  if (!options || type === 'boolean') return {};
  if (type === 'array') return { items: { enum: options }, uniqueItems: true };
  return { enum: byDefault === undefined ? [...options, null] : options };
}
