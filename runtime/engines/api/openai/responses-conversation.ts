import { asText, type JsonObject, tryParseJson, wellFormedJson } from '../../../../common/json.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import { wireToolName } from '../../shared/tool-calls.ts';
import { type ApiConnection, answererOf, postForStream } from '../api-connection.ts';
import type { ApiConversation, CallResult, Emit, StepResult, TracedCall } from '../api-conversation.ts';
import { dataUrl, type LoadedPart } from '../opening-parts.ts';
import { plainResult, returnedImages } from '../plain-results.ts';
import { replayHistory } from '../replay-history.ts';
import { openAiReasoning, openAiTemperature } from './openai-models.ts';
import { readResponse } from './read-response.ts';

/** A turn over the Responses API. The provider stores nothing: its reasoning goes back to it encrypted. */
export class ResponsesConversation implements ApiConversation {
  readonly #fields: JsonObject;
  readonly #input: JsonObject[] = [];
  readonly #by: string;

  constructor(
    private readonly request: EngineRequest,
    private readonly connection: ApiConnection,
    opening: LoadedPart[],
  ) {
    this.#fields = requestFields(request);
    this.#by = answererOf(connection, request.model);
    replayHistory(
      { history: request.history, by: this.#by },
      {
        input: (parts) => this.#input.push(userMessage(parts.map((text) => ({ type: 'text', text })))),
        answer: (text, calls, kept) =>
          this.#input.push(
            ...(text.trim() ? [{ ...assistantMessage(text), ...kept?.message }] : []),
            ...calls.map(functionCall),
          ),
        results: (results) => this.addResults(results),
      },
    );
    this.#input.push(userMessage(opening));
  }

  async step(emit: Emit): Promise<StepResult> {
    const body = { ...this.#fields, input: this.#input };
    const response = await postForStream(this.connection, '/responses', body, this.request.signal);
    const { items, text, usage } = await readResponse(response, emit);
    for (const item of items) {
      // An id would point at a stored item, and there is none.
      this.#input.push(item.type === 'reasoning' ? item : { ...item, id: undefined, status: undefined });
    }
    const calls = items
      .filter(({ type }) => type === 'function_call')
      .map((call) => ({
        id: asText(call.call_id),
        name: asText(call.name),
        args: tryParseJson(asText(call.arguments)),
      }));
    // Newer models tell what they say on the way from what they say in the end, and read it again.
    const phase = items.find((item) => item.phase)?.phase;
    const kept = phase ? { by: this.#by, message: { phase } } : undefined;
    return { text, calls, done: calls.length === 0, usage, kept };
  }

  addResults(results: CallResult[]): void {
    for (const { id, output } of results) this.#input.push(callOutput(id, plainResult(output)));
    const images = returnedImages(results);
    if (images.length > 0) this.#input.push(userMessage(images));
  }

  addUserText(text: string): void {
    this.#input.push(userMessage([{ type: 'text', text }]));
  }

  injectTrace(calls: TracedCall[]): void {
    for (const call of calls) this.#input.push(functionCall(call), callOutput(call.id, call.output));
  }
}

function requestFields({ model, effort, temperature, system, tools, outputSchema }: EngineRequest): JsonObject {
  const offered = tools.map(({ name, description, inputSchema }) => ({
    type: 'function',
    name: wireToolName(name),
    description,
    parameters: inputSchema,
    strict: false,
  }));
  return {
    model,
    instructions: system.stable,
    store: false,
    stream: true,
    include: ['reasoning.encrypted_content'],
    tools: offered.length > 0 ? offered : undefined,
    reasoning: openAiReasoning(model, effort),
    temperature: openAiTemperature(model, temperature, effort),
    text: outputSchema && { format: { type: 'json_schema', name: 'result', schema: outputSchema, strict: false } },
  };
}

function userMessage(parts: LoadedPart[]): JsonObject {
  const content = parts.map((part) =>
    part.type === 'text' ? { type: 'input_text', text: part.text } : { type: 'input_image', image_url: dataUrl(part) },
  );
  return { role: 'user', content };
}

function assistantMessage(text: string): JsonObject {
  return { type: 'message', role: 'assistant', content: [{ type: 'output_text', text, annotations: [] }] };
}

function functionCall({ id, name, args }: TracedCall): JsonObject {
  return { type: 'function_call', call_id: id, name, arguments: wellFormedJson(args) };
}

function callOutput(id: string, output: string): JsonObject {
  return { type: 'function_call_output', call_id: id, output };
}
