import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import type { EngineRequest, EngineResult } from '../contract/engine-request.ts';

/** Claude refuses a schema with these, and other services some of them. Whoever asked checks the answer anyway. */
const bounds: readonly string[] = ['minimum', 'maximum', 'minLength', 'maxLength', 'minItems', 'maxItems'];

/**
 * Gets answers that follow a schema. A model that takes no schema is told it in words, and from then on at once: which
 * models those are changes too often to be listed.
 */
export class SchemaAnswers {
  readonly #inWords = new Set<string>();

  async ask(
    request: EngineRequest,
    baseUrl: string,
    run: (request: EngineRequest) => Promise<EngineResult>,
  ): Promise<EngineResult> {
    const { outputSchema, system, model } = request;
    if (!outputSchema) return run(request);
    const id = `${baseUrl} ${model}`;
    if (!this.#inWords.has(id)) {
      const result = await run({ ...request, outputSchema: withoutBounds(outputSchema) });
      const { code, details: { setup, refused, overflow } = {} } = result.error ?? {};
      if (code !== 'bad_request' || setup || refused || overflow || request.signal.aborted) return result;
    }
    const told = `I answer with one JSON object that follows this JSON schema, and write nothing else:\n${JSON.stringify(outputSchema)}`;
    const stable = [system.stable, told].filter(Boolean).join('\n\n');
    const result = await run({ ...request, outputSchema: undefined, system: { ...system, stable } });
    if (result.stop === 'done') this.#inWords.add(id);
    return result;
  }
}

function withoutBounds(schema: JsonSchema): JsonSchema {
  const text = JSON.stringify(schema, (key, value) =>
    typeof value === 'number' && bounds.includes(key) ? undefined : value,
  );
  return JSON.parse(text);
}
