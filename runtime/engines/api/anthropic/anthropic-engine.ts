import { dropUndefined } from '../../../../common/columns.ts';
import { asNumber, asObject, asText, isPlainObject, type JsonObject, tryParseJson } from '../../../../common/json.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import { ModelCallError, type TokenUsage } from '../../../../common/models/model-call-error.ts';
import { accountHeaders } from '../../../models/http/account-headers.ts';
import { errorInAnswer } from '../../../models/http/error-from-response.ts';
import { sseEvents } from '../../../models/http/sse-events.ts';
import { engineErrors } from '../../contract/engine-errors.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import { inputParts } from '../../shared/input-parts.ts';
import { nearestEffort } from '../../shared/nearest-effort.ts';
import { type InlineImage, toolResultImages, toolResultText, wireToolName } from '../../shared/tool-calls.ts';
import { cutOffAnswer, incompleteAnswer } from '../answer-errors.ts';
import { type ApiConnection, postForStream } from '../api-connection.ts';
import type { ApiConversation, CallResult, Emit, StepResult, TracedCall } from '../api-conversation.ts';
import { ApiEngine } from '../api-engine.ts';
import { type LoadedPart, loadPart, openingParts } from '../opening-parts.ts';
import { replayHistory } from '../replay-history.ts';
import { anthropicMaxTokens, anthropicTemperature, anthropicThinking } from './anthropic-models.ts';

const cached = { type: 'ephemeral' };

/** The model ran out of room, for one answer or for the whole conversation. */
const cutOffReasons = ['max_tokens', 'model_context_window_exceeded'];

/** The field that each kind of delta carries, and appends to its block. */
const deltaFields = new Map([
  ['text_delta', 'text'],
  ['thinking_delta', 'thinking'],
  ['signature_delta', 'signature'],
  ['input_json_delta', 'partial_json'],
]);

export class AnthropicEngine extends ApiEngine {
  readonly id = 'anthropic';
  protected override readonly modelsPath = '/models?limit=1000';

  protected async startConversation(request: EngineRequest, connection: ApiConnection): Promise<ApiConversation> {
    const parts = openingParts(request, inputParts(request.input, { audio: false }));
    return new MessagesConversation(request, connection, await Promise.all(parts.map(loadPart)));
  }

  protected override authHeaders(key: string | undefined): Record<string, string> {
    return { 'anthropic-version': '2023-06-01', ...accountHeaders(key, 'x-api-key') };
  }

  protected override effortsFor(model: string): Effort[] {
    return anthropicThinking(model).efforts;
  }
}

/** A turn over the Messages API. */
class MessagesConversation implements ApiConversation {
  readonly #fields: JsonObject;
  readonly #messages: { role: 'user' | 'assistant'; content: JsonObject[] }[] = [];
  #steps = 0;

  constructor(
    private readonly request: EngineRequest,
    private readonly connection: ApiConnection,
    opening: LoadedPart[],
  ) {
    this.#fields = requestFields(request);
    replayHistory(request, {
      input: (parts) => this.#addInput(parts.map(textBlock)),
      answer: (text, calls) =>
        this.#addAnswer([
          textBlock(text),
          ...calls.map(({ id, name, args }) => ({ type: 'tool_use', id, name, input: args })),
        ]),
      results: (results) => this.addResults(results),
    });
    this.#addInput(opening.map((part) => (part.type === 'text' ? textBlock(part.text) : imageBlock(part))));
  }

  async step(emit: Emit): Promise<StepResult> {
    const body = { ...this.#fields, messages: this.#messages };
    const response = await postForStream(this.connection, '/messages', body, this.request.signal);
    const { blocks, text, stopReason, usage } = await readMessage(response, this.#steps++, emit);
    const hasCalls = blocks.some(({ type }) => type === 'tool_use');
    if (!stopReason) throw text && !hasCalls ? cutOffAnswer('lost', usage) : incompleteAnswer();
    if (stopReason === 'refusal') throw cutOffAnswer('refusal', usage);
    if (stopReason === 'schema_enforcement_failed') throw new ModelCallError(engineErrors.failed(), usage);
    this.#addAnswer(blocks);
    if (stopReason === 'pause_turn') return { text, calls: [], done: false, continue: true, usage };

    const calls = blocks
      .filter(({ type }) => type === 'tool_use')
      .map(({ id, name, input }) => ({ id: asText(id), name: asText(name), args: input }));
    const wasCut = cutOffReasons.includes(stopReason);
    if (wasCut && calls.length === 0) throw cutOffAnswer('length', usage);
    // An answer that ran out of room amid its calls is no finished turn: the whole calls run, the cut one is refused.
    return { text, calls, done: stopReason !== 'tool_use' && !wasCut, usage };
  }

  addResults(results: CallResult[]): void {
    const content = results.map(({ id, output }) => {
      const text = toolResultText(output) || (output.isError ? 'failed' : 'ok');
      const blocks = [textBlock(text), ...toolResultImages(output).map(imageBlock)];
      return { type: 'tool_result', tool_use_id: id, is_error: output.isError === true, content: blocks };
    });
    this.#messages.push({ role: 'user', content });
  }

  addUserText(text: string): void {
    this.#addInput([textBlock(text)]);
  }

  injectTrace(calls: TracedCall[]): void {
    this.#messages.push(
      { role: 'assistant', content: calls.map(({ id, name, args }) => ({ type: 'tool_use', id, name, input: args })) },
      {
        role: 'user',
        content: calls.map(({ id, output }) => ({ type: 'tool_result', tool_use_id: id, content: output })),
      },
    );
  }

  #addInput(content: JsonObject[]): void {
    const last = this.#messages.at(-1);
    if (last?.role === 'user') last.content.push(...content);
    else this.#messages.push({ role: 'user', content });
  }

  /** The API sends blank texts and empty answers, but refuses to take them back. */
  #addAnswer(blocks: JsonObject[]): void {
    const content = blocks
      .filter((block) => block.type !== 'text' || asText(block.text).trim())
      .map((block) => (block.type === 'tool_use' && !isPlainObject(block.input) ? { ...block, input: {} } : block));
    if (content.length > 0) this.#messages.push({ role: 'assistant', content });
  }
}

function requestFields({ model, effort, temperature, system, tools, outputSchema }: EngineRequest): JsonObject {
  const { adaptive, efforts } = anthropicThinking(model);
  const outputConfig = {
    effort: adaptive ? nearestEffort(effort, efforts) : undefined,
    format: outputSchema && { type: 'json_schema', schema: outputSchema },
  };
  const offered = tools.map(({ name, description, inputSchema }) => ({
    name: wireToolName(name),
    description,
    input_schema: inputSchema,
  }));
  return {
    model,
    max_tokens: anthropicMaxTokens(model),
    stream: true,
    system: system.stable ? [{ ...textBlock(system.stable), cache_control: cached }] : [],
    cache_control: cached,
    tools: offered.length > 0 ? offered : undefined,
    thinking: adaptive ? { type: 'adaptive', display: 'summarized' } : undefined,
    output_config: adaptive || outputSchema ? outputConfig : undefined,
    temperature: anthropicTemperature(model, temperature),
  };
}

function textBlock(text: string): JsonObject {
  return { type: 'text', text };
}

function imageBlock({ mime, dataBase64 }: InlineImage): JsonObject {
  return { type: 'image', source: { type: 'base64', media_type: mime, data: dataBase64 } };
}

interface StreamedMessage {
  /** A tool call whose arguments did not parse has no `input`. */
  blocks: JsonObject[];
  text: string;
  stopReason?: string;
  usage: TokenUsage;
}

/** Reads one streamed answer of the Messages API. `step` keeps the ids of a turn's thoughts apart. */
async function readMessage(response: Response, step: number, emit: Emit): Promise<StreamedMessage> {
  const blocks = new Map<number, JsonObject>();
  const message: StreamedMessage = { blocks: [], text: '', usage: { inputTokens: 0, outputTokens: 0 } };
  for await (const { data } of sseEvents(response)) {
    const event = asObject(data);
    const delta = asObject(event.delta);
    const index = asNumber(event.index) ?? 0;
    const block = blocks.get(index);
    switch (event.type) {
      case 'message_start':
        message.usage = inputUsage(asObject(asObject(event.message).usage));
        break;
      case 'content_block_start':
        blocks.set(index, asObject(event.content_block));
        break;
      case 'content_block_delta': {
        const field = deltaFields.get(asText(delta.type));
        if (!block || !field) break;
        const piece = asText(delta[field]);
        block[field] = asText(block[field]) + piece;
        if (field === 'thinking') emit({ type: 'reasoning', delta: piece, id: `r${step}:${index}` });
        if (field !== 'text') break;
        message.text += piece;
        emit({ type: 'text', delta: piece });
        break;
      }
      case 'content_block_stop':
        if (block?.type === 'thinking') emit({ type: 'reasoning_end', id: `r${step}:${index}` });
        break;
      case 'message_delta':
        message.stopReason = asText(delta.stop_reason) || message.stopReason;
        message.usage.outputTokens = asNumber(asObject(event.usage).output_tokens) ?? message.usage.outputTokens;
        break;
      case 'error':
        throw new ModelCallError(errorInAnswer(event));
    }
  }
  const inOrder = [...blocks].sort(([a], [b]) => a - b).map(([, block]) => block);
  const cutBlock = cutOffReasons.includes(message.stopReason ?? '') ? inOrder.at(-1) : undefined;
  return { ...message, blocks: inOrder.map((block) => withInput(block, block === cutBlock)) };
}

/** A call begins with empty arguments. One that was cut before its own arrived must not run with those. */
function withInput({ partial_json: args, ...block }: JsonObject, wasCut: boolean): JsonObject {
  return args || (wasCut && block.type === 'tool_use') ? { ...block, input: tryParseJson(asText(args)) } : block;
}

function inputUsage(usage: JsonObject): TokenUsage {
  const cacheReadTokens = asNumber(usage.cache_read_input_tokens);
  const cacheWriteTokens = asNumber(usage.cache_creation_input_tokens);
  const inputTokens = (asNumber(usage.input_tokens) ?? 0) + (cacheReadTokens ?? 0) + (cacheWriteTokens ?? 0);
  return dropUndefined({ inputTokens, outputTokens: 0, cacheReadTokens, cacheWriteTokens });
}
