import { OstrelError } from '../../../common/errors.ts';
import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { schemaProblems } from '../../tools/schema-problems.ts';

/** The parameters as an object that fits the schema; absent ones count as an empty object. */
export function checkParamsSchema(schema: JsonSchema, sent: unknown): JsonObject {
  const params = sent ?? {};
  if (!isPlainObject(params)) throw invalid('params', 'expected an object');
  const [problem] = schemaProblems(params, schema, 'the method');
  if (problem === undefined) return params;
  const [, path = 'params', text = problem] = /^(.*?): (.*)$/s.exec(problem) ?? [];
  throw invalid(text.startsWith('unknown property') && path !== 'params' ? `params.${path}` : path, text);
}

function invalid(param: string, text: string): OstrelError {
  return new OstrelError('bad_request', `Invalid parameter "${param}": ${text}.`, { details: { param } });
}
