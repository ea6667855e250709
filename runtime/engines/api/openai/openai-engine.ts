import {
  asNumber,
  asObject,
  asObjects,
  asText,
  isPlainObject,
  type JsonObject,
  tryParseJson,
  wellFormedJson,
} from '../../../../common/json.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import { ModelCallError, type TokenUsage } from '../../../../common/models/model-call-error.ts';
import { errorInAnswer } from '../../../models/http/error-from-response.ts';
import { sseEvents } from '../../../models/http/sse-events.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import { inputParts } from '../../shared/input-parts.ts';
import { wireToolName } from '../../shared/tool-calls.ts';
import { cutOffAnswer, incompleteAnswer } from '../answer-errors.ts';
import { type ApiConnection, answererOf, postForStream } from '../api-connection.ts';
import type { ApiConversation, CallResult, Emit, StepResult, TracedCall } from '../api-conversation.ts';
import { ApiEngine } from '../api-engine.ts';
import { dataUrl, type LoadedPart, loadPart, openingParts } from '../opening-parts.ts';
import { plainResult, returnedImages } from '../plain-results.ts';
import { replayHistory } from '../replay-history.ts';
import { openAiEfforts, openAiReasoning, openAiTemperature } from './openai-models.ts';

export class OpenAiEngine extends ApiEngine {
  readonly id = 'openai';

  protected async startConversation(request: EngineRequest, connection: ApiConnection): Promise<ApiConversation> {
    const parts = openingParts(request, inputParts(request.input, { audio: false }));
    return new ResponsesConversation(request, connection, await Promise.all(parts.map(loadPart)));
  }

  protected override effortsFor(model: string): Effort[] {
    return openAiEfforts(model);
  }
}

/** A turn over the Responses API. The provider stores nothing: its reasoning goes back to it encrypted. */
class ResponsesConversation implements ApiConversation {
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

/** Reads one streamed answer of the Responses API. */
async function readResponse(
  response: Response,
  emit: Emit,
): Promise<{ items: JsonObject[]; text: string; usage: TokenUsage }> {
  const items: JsonObject[] = [];
  let text = '';
  for await (const { data } of sseEvents(response)) {
    const event = streamEvent(asObject(data));
    const id = asText(event.item_id) || undefined;
    switch (event.type) {
      case 'response.output_text.delta':
      // What the model says when it declines is all that it says.
      case 'response.refusal.delta':
        text += asText(event.delta);
        emit({ type: 'text', delta: asText(event.delta) });
        break;
      case 'response.reasoning_summary_text.delta':
        emit({ type: 'reasoning', delta: asText(event.delta), id });
        break;
      case 'response.reasoning_summary_part.added':
        if (Number(event.summary_index) > 0) emit({ type: 'reasoning', delta: '\n\n', id });
        break;
      case 'response.output_item.done':
        if (!isPlainObject(event.item)) break;
        items.push(event.item);
        if (event.item.type === 'reasoning') emit({ type: 'reasoning_end', id: asText(event.item.id) || undefined });
        break;
      case 'response.completed': {
        if (!isPlainObject(event.response)) break;
        const { output, usage } = event.response;
        const whole = Array.isArray(output) ? asObjects(output) : items;
        if (event.isUnstreamed) text = sayWhole(whole, emit);
        return { items: whole, text, usage: usageOf(asObject(usage)) };
      }
      case 'response.failed':
      case 'response.incomplete':
      case 'error':
        if (event.isUnstreamed) sayWhole(asObjects(asObject(event.response).output), emit);
        throw streamFailure(event);
    }
  }
  throw text ? cutOffAnswer('lost', undefined) : incompleteAnswer();
}

/** An answer that did not stream is the response itself. */
function streamEvent(data: JsonObject): JsonObject {
  if (data.object !== 'response') return data;
  return { type: `response.${data.status}`, response: data, isUnstreamed: true };
}

function sayWhole(items: JsonObject[], emit: Emit): string {
  const textsIn = (type: string, parts: (item: JsonObject) => unknown) =>
    items
      .filter((item) => item.type === type)
      .flatMap((item) => asObjects(parts(item)).map((part) => asText(part.text)));
  const thought = textsIn('reasoning', ({ summary }) => summary).join('\n\n');
  const text = textsIn('message', ({ content }) => content).join('');
  if (thought) emit({ type: 'reasoning', delta: thought });
  if (text) emit({ type: 'text', delta: text });
  return text;
}

function streamFailure(event: JsonObject): ModelCallError {
  const response = asObject(event.response);
  const usage = isPlainObject(response.usage) ? usageOf(response.usage) : undefined;
  const error = [response.error, event.error].find(isPlainObject) ?? event;
  if (event.type !== 'response.incomplete' || error.code) return new ModelCallError(errorInAnswer({ error }), usage);
  const { reason } = asObject(response.incomplete_details);
  return cutOffAnswer(reason === 'content_filter' ? 'filter' : 'length', usage);
}

function usageOf(usage: JsonObject): TokenUsage {
  const cachedInputTokens = asNumber(asObject(usage.input_tokens_details).cached_tokens);
  return {
    inputTokens: asNumber(usage.input_tokens) ?? 0,
    outputTokens: asNumber(usage.output_tokens) ?? 0,
    ...(cachedInputTokens && { cachedInputTokens }),
  };
}
