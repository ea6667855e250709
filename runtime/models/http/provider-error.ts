import { asObject, asObjects, asText, isPlainObject, type JsonObject } from '../../../common/json.ts';

/** What a provider said of a failure. Its words may quote the key or the prompt, so they are read and never shown. */
export interface ProviderError {
  message: string;
  code: string;
  /** The field of the request that it refused. */
  param: string;
  /** Within an answer that began well, the status that it would have had. */
  status?: number;
}

const statusOfCode: [RegExp, number][] = [
  [/rate_?limit|usage_limit|quota|subscription_sharing_usage|RESOURCE_EXHAUSTED/i, 429],
  [/overloaded|unavailable/i, 503],
];

/** Nothing for a body that tells of no error. Some providers wrap it in a list, or write it as one text. */
export function readProviderError(body: unknown): ProviderError | undefined {
  const whole = asObject(Array.isArray(body) ? asObjects(body)[0] : body);
  const error = isPlainObject(whole.error) ? whole.error : errorItself(whole);
  if (!error) return undefined;
  const code = [error.code, error.type, error.status].map(asText).find(Boolean) ?? '';
  const stated = [error.code, error.status].map(Number).find((status) => status >= 400 && status < 600);
  const status = stated ?? statusOfCode.find(([pattern]) => pattern.test(code))?.[1];
  return { message: asText(error.message), code, param: asText(error.param), status };
}

function errorItself(whole: JsonObject): JsonObject | undefined {
  if (typeof whole.error === 'string') return { ...whole, message: whole.error };
  if (typeof whole.detail === 'string') return { ...whole, message: whole.detail };
  return whole.object === 'error' || whole.type === 'error' ? whole : undefined;
}
