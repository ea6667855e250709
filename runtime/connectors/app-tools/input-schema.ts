import { dropUndefined } from '../../../common/columns.ts';
import type { JsonSchema, JsonType } from '../../../common/fields/json-schema.ts';
import { asObject, isPlainObject, type JsonObject, ownValue } from '../../../common/json.ts';
import { cutText } from '../../../common/text/cut-text.ts';

const maxChars = 60_000;
const maxNodes = 5000;
const maxDepth = 40;
const maxPointers = 8;
const maxTextChars = 300;
const types: readonly unknown[] = ['string', 'number', 'integer', 'boolean', 'object', 'array', 'null'];
const bounds = ['minLength', 'maxLength', 'minimum', 'maximum', 'minItems', 'maxItems'] as const;
/** One provider refuses a whole request over a tool whose properties are named otherwise. */
const propertyName = /^[\w.-]{1,64}$/;

/** An app's schema in the keywords that every provider takes. Nothing when it is too large to send with each call. */
export function appInputSchema(root: JsonObject): JsonSchema | undefined {
  const read = new SchemaReader(root).read(root);
  // Some providers refuse alternatives at the top.
  const { anyOf: _, oneOf: __, ...schema } = read ?? {};
  const whole: JsonSchema = { ...schema, type: 'object', properties: schema.properties ?? {} };
  return read && JSON.stringify(whole).length <= maxChars ? whole : undefined;
}

interface Place {
  depth: number;
  /** How many pointers led here: a schema may contain itself. */
  pointers: number;
}

class SchemaReader {
  #nodes = 0;

  constructor(private readonly root: JsonObject) {}

  /** Nothing once the schema has more nodes than it may. */
  read(schema: JsonObject): JsonSchema | undefined {
    const read = this.#node(schema, { depth: 0, pointers: 0 });
    return this.#nodes > maxNodes ? undefined : read;
  }

  #node(value: unknown, { depth, pointers }: Place): JsonSchema {
    if (!isPlainObject(value) || depth > maxDepth || ++this.#nodes > maxNodes) return {};
    const { $ref: pointer, ...own } = value;
    if (typeof pointer === 'string') {
      const target = pointers < maxPointers ? this.#target(pointer) : undefined;
      return this.#node({ ...target, ...own }, { depth: depth + 1, pointers: pointers + 1 });
    }
    const inner = { depth: depth + 1, pointers };
    const list = (members: unknown) =>
      Array.isArray(members) && members.length > 0 ? members.map((member) => this.#node(member, inner)) : undefined;
    const { items } = own;
    const schema: JsonSchema = {
      description: descriptionOf(own),
      type: typesOf(own.type),
      enum: Array.isArray(own.enum) && own.enum.every(isPrimitive) ? own.enum : undefined,
      const: isPrimitive(own.const) ? own.const : undefined,
      ...Object.fromEntries(bounds.map((key) => [key, Number.isFinite(own[key]) ? own[key] : undefined])),
      anyOf: list(own.anyOf),
      oneOf: list(own.oneOf),
      items: isPlainObject(items) ? this.#node(items, inner) : undefined,
      ...this.#members(own, inner),
      ...this.#furtherMembers(own, inner),
    };
    return (list(own.allOf) ?? []).reduce(merged, dropUndefined(schema));
  }

  #members({ properties, required }: JsonObject, place: Place): Pick<JsonSchema, 'properties' | 'required'> {
    if (!isPlainObject(properties)) return {};
    const names = Object.keys(properties).filter((name) => propertyName.test(name) && properties[name] !== false);
    const wanted = new Set(Array.isArray(required) ? required : []);
    const needed = names.filter((name) => wanted.has(name));
    return {
      properties: Object.fromEntries(names.map((name) => [name, this.#node(properties[name], place)])),
      required: needed.length > 0 ? needed : undefined,
    };
  }

  #furtherMembers({ properties, additionalProperties: further }: JsonObject, place: Place) {
    if (isPlainObject(further)) return { additionalProperties: this.#node(further, place) };
    return further === false && oddNames(properties).length === 0 ? { additionalProperties: false } : {};
  }

  #target(pointer: string): JsonObject {
    if (!/^#(\/|$)/.test(pointer)) return {};
    const steps = pointer.split('/').slice(1);
    const found = steps.reduce<unknown>((node, step) => {
      const key = step.replaceAll('~1', '/').replaceAll('~0', '~');
      if (Array.isArray(node)) return node[Number(key)];
      return isPlainObject(node) ? ownValue(node, key) : undefined;
    }, this.root);
    return asObject(found);
  }
}

function merged(schema: JsonSchema, part: JsonSchema): JsonSchema {
  return dropUndefined({
    ...part,
    ...schema,
    properties: schema.properties || part.properties ? { ...part.properties, ...schema.properties } : undefined,
    required: schema.required || part.required ? [...(part.required ?? []), ...(schema.required ?? [])] : undefined,
  });
}

/** A default and a format are hints that only the description can carry everywhere. */
function descriptionOf({ description, title, default: usual, format, properties }: JsonObject): string | undefined {
  const others = oddNames(properties);
  const hints = [
    typeof format === 'string' && `format: ${format}`,
    isPrimitive(usual) && usual !== null && `default: ${usual}`,
    others.length > 0 && `also takes ${others.join(', ')}`,
  ].filter(Boolean);
  const text = [description, title].find((text) => typeof text === 'string' && text.trim());
  const parts = [
    text && cutText(String(text), maxTextChars),
    hints.length > 0 && `(${cutText(hints.join('; '), 200)})`,
  ];
  return parts.filter(Boolean).join(' ') || undefined;
}

/** Properties that a schema cannot name to every provider. */
function oddNames(properties: unknown): string[] {
  return isPlainObject(properties) ? Object.keys(properties).filter((name) => !propertyName.test(name)) : [];
}

function typesOf(given: unknown): JsonSchema['type'] {
  const known = [given].flat().filter((type): type is JsonType => types.includes(type));
  return known.length > 1 ? known : known[0];
}

function isPrimitive(value: unknown): value is string | number | boolean | null {
  return value === null || ['string', 'number', 'boolean'].includes(typeof value);
}
