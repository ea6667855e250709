import { asObject, type JsonObject } from '../../../common/json.ts';
import { modelErrorData } from '../contract/engine-errors.ts';

/**
 * What a request can do without. OpenAI shows thoughts, and streams some models, only to verified organisations, and
 * what a model takes changes from one to the next.
 */
const dispensable = [
  'stream',
  'stream_options',
  'reasoning',
  'reasoning.summary',
  'reasoning.effort',
  'reasoning_effort',
  'temperature',
];

/** Remembers which fields an account's service refused for a model. A restart asks anew: an organisation may be verified by then. */
export class DispensableFields {
  readonly #refused = new Map<string, string[]>();

  /** Sends the request; when the service refuses such a field, once more without it. */
  async send<T>(accountId: string, body: JsonObject, post: (body: JsonObject) => Promise<T>): Promise<T> {
    const key = `${accountId} ${body.model}`;
    const refused = this.#refused.get(key) ?? [];
    try {
      return await post(refused.reduce(without, body));
    } catch (thrown) {
      const field = dispensable.find((name) => name === modelErrorData(thrown)?.details?.param);
      if (!field || refused.includes(field)) throw thrown;
      this.#refused.set(key, [...refused, field]);
      return this.send(accountId, body, post);
    }
  }
}

function without(body: JsonObject, path: string): JsonObject {
  const [field = '', inner] = path.split('.');
  const rest = inner ? { ...asObject(body[field]), [inner]: undefined } : undefined;
  const isEmpty = !rest || Object.values(rest).every((value) => value === undefined);
  // The options of a stream are refused without one.
  const more = field === 'stream' ? { stream_options: undefined } : {};
  return { ...body, [field]: isEmpty ? undefined : rest, ...more };
}
