// Readers for the body of a chat completion, which the rules of several services share.
import { asObject, asObjects, asText, isPlainObject, type JsonObject, tryParseJson } from '../../../common/json.ts';

export function answersWithCalls({ messages }: JsonObject): JsonObject[] {
  return asObjects(messages).filter(({ tool_calls }) => asObjects(tool_calls).length > 0);
}

/** What came since the person last spoke. */
export function currentTurn({ messages }: JsonObject): JsonObject[] {
  const all = asObjects(messages);
  return all.slice(all.findLastIndex(({ role }) => role === 'user') + 1);
}

export function callsOf({ tool_calls }: JsonObject): JsonObject[] {
  return asObjects(tool_calls);
}

export function toolSchemas({ tools }: JsonObject): JsonObject[] {
  return asObjects(tools).map((tool) => asObject(asObject(tool.function).parameters));
}

export function answerFormat({ response_format }: JsonObject): string {
  return asText(asObject(response_format).type);
}

export function answerSchema({ response_format }: JsonObject): JsonObject {
  return asObject(asObject(asObject(response_format).json_schema).schema);
}

export function saysJson({ messages }: JsonObject): boolean {
  return /json/i.test(JSON.stringify(messages));
}

/** Some message has a field that only another service knows. */
export function hasForeignField({ messages }: JsonObject, fields: string[]): boolean {
  return asObjects(messages).some((message) => fields.some((field) => field in message));
}

export function hasArguments(call: JsonObject): boolean {
  return isPlainObject(tryParseJson(asText(asObject(call.function).arguments)));
}

/** Any schema inside this one, itself included, that `test` finds. */
export function someSchema(schema: unknown, test: (schema: JsonObject) => boolean): boolean {
  if (Array.isArray(schema)) return schema.some((one) => someSchema(one, test));
  return isPlainObject(schema) && (test(schema) || Object.values(schema).some((one) => someSchema(one, test)));
}

/** Changes the delta of a streamed event. */
export function withDelta(event: JsonObject, change: (delta: JsonObject) => JsonObject): JsonObject {
  const choices = asObjects(event.choices).map((choice) => ({ ...choice, delta: change(asObject(choice.delta)) }));
  return { ...event, choices };
}
