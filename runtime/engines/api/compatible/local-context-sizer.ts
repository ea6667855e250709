import { asNumber, asObject, type JsonObject } from '../../../../common/json.ts';
import { ModelCallError } from '../../../../common/models/model-call-error.ts';
import { raceAbort } from '../../../../common/race-abort.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { postModelJson } from '../../../models/http/post-model-json.ts';
import { readModelJson } from '../../../models/http/read-body.ts';
import { engineErrors, modelErrorData } from '../../contract/engine-errors.ts';
import type { ApiConnection } from '../api-connection.ts';
import { isPassedOn, ollamaRoot } from './models-passed-on.ts';
import { contextNeed, contextSizeFor, isSizedModel, sizedModelName } from './sized-models.ts';

const requestLimitMs = 20 * secondMs;
const askAgainMs = 5 * minuteMs;

interface ModelFacts {
  max?: number;
  /** The model runs in Ollama's cloud. */
  remote: boolean;
}

/**
 * Makes Ollama models whose context holds a request. Turns share the requests to the server, so a turn that is stopped
 * only stops waiting for them.
 */
export class LocalContextSizer {
  readonly #shown = new Map<string, Promise<ModelFacts>>();
  /** When the server said nothing of use about a model. */
  readonly #untold = new Map<string, number>();
  readonly #made = new Map<string, Promise<unknown>>();
  /** For each sized model, which one it was made from. */
  readonly #origins = new Map<string, string>();

  /** The model to which a request of that length goes. */
  async modelFor(connection: ApiConnection, model: string, requestChars: number, signal: AbortSignal): Promise<string> {
    if (isSizedModel(model)) return model;
    const { max, remote } = await raceAbort(signal, this.#show(connection, model));
    if (remote || !max) return model;

    const [need, size] = [contextNeed(requestChars), contextSizeFor(requestChars, max)];
    if (!size) {
      throw new ModelCallError({
        code: 'bad_request',
        message: `This turn needs about ${need} tokens including room for the answer; ${model}'s maximum context is ${max}. Choose a model with a larger context window.`,
        details: { setup: true, modelContextRequired: need },
      });
    }
    const sized = this.#nameFor(connection, model, size);
    const creation = this.#create(connection, { model: sized, from: model, size }).catch((error) => {
      const { unreachable, refused } = modelErrorData(error)?.details ?? {};
      if (unreachable || refused) throw error;
      const message = `Tamsel could not set ${model}'s context to ${size} tokens (about ${need} needed including the answer). Check that Ollama can create models, then try again.`;
      throw new ModelCallError(engineErrors.unavailable(message));
    });
    await raceAbort(signal, creation);
    return sized;
  }

  /** The next request that needs this sized model makes it again. */
  forget(connection: ApiConnection, sizedModel: string): void {
    this.#made.delete(keyOf(connection, sizedModel));
  }

  #show(connection: ApiConnection, model: string): Promise<ModelFacts> {
    const { clock } = connection;
    const key = keyOf(connection, model);
    const isStale = clock.now() - (this.#untold.get(key) ?? Number.POSITIVE_INFINITY) > askAgainMs;
    const known = this.#shown.get(key);
    if (known && !isStale) return known;

    const asked = post(connection, '/api/show', { model })
      .catch(() => ({}))
      .then((answer) => {
        const facts = factsOf(answer);
        if (!facts.max && !facts.remote) this.#untold.set(key, clock.now());
        return facts;
      });
    this.#untold.delete(key);
    this.#shown.set(key, asked);
    return asked;
  }

  /** Two models may be called alike but for a sign that no sized name has: none answers in the other's place. */
  #nameFor(connection: ApiConnection, from: string, size: number): string {
    for (let count = 1; ; count++) {
      const name = sizedModelName(count === 1 ? from : `${from}-${count}`, size);
      const key = keyOf(connection, name);
      const origin = this.#origins.get(key) ?? from;
      this.#origins.set(key, origin);
      if (origin === from) return name;
    }
  }

  #create(
    connection: ApiConnection,
    { model, from, size }: { model: string; from: string; size: number },
  ): Promise<unknown> {
    const key = keyOf(connection, model);
    const known = this.#made.get(key);
    if (known) return known;
    // Ollama would fetch a model that was removed from the web, gigabytes of it.
    const creation = post(connection, '/api/show', { model: from }).then(() =>
      post(connection, '/api/create', { model, from, parameters: { num_ctx: size }, stream: false }),
    );
    this.#made.set(key, creation);
    creation.catch(() => this.#made.delete(key));
    return creation;
  }
}

async function post(connection: ApiConnection, path: string, body: JsonObject): Promise<JsonObject> {
  const headers = { ...connection.headers, Accept: 'application/json' };
  const signal = AbortSignal.timeout(requestLimitMs);
  const { fetch, isOwn } = connection;
  const response = await postModelJson(fetch, { url: ollamaRoot(connection) + path, headers, body, signal, isOwn });
  return asObject(await readModelJson(response));
}

function factsOf(answer: JsonObject): ModelFacts {
  const [, max] = Object.entries(asObject(answer.model_info)).find(([key]) => key.endsWith('.context_length')) ?? [];
  return { max: asNumber(max), remote: isPassedOn(answer) };
}

function keyOf(connection: ApiConnection, model: string): string {
  return `${ollamaRoot(connection)}\n${model}`;
}
