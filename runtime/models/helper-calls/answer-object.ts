import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import type { JsonObject } from '../../../common/json.ts';
import { isPlainObject, tryParseJson } from '../../../common/json.ts';

/** The JSON object that a model answered: its structured value, else the one in its text, whatever prose is around it. */
export function answerObject({ structured, text }: { structured?: unknown; text: string }): JsonObject | undefined {
  if (isPlainObject(structured)) return structured;
  const embedded = tryParseJson(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1));
  return isPlainObject(embedded) ? embedded : undefined;
}

/** A schema as strict providers want it: every property required, and no others. */
export function strictObject(properties: Record<string, JsonSchema>): JsonSchema {
  return { type: 'object', additionalProperties: false, required: Object.keys(properties), properties };
}
