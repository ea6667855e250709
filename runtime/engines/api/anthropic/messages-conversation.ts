import { asText, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { ModelCallError } from '../../../../common/models/model-call-error.ts';
import { engineErrors } from '../../contract/engine-errors.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import { nearestEffort } from '../../shared/nearest-effort.ts';
import { type InlineImage, toolResultImages, toolResultText, wireToolName } from '../../shared/tool-calls.ts';
import { cutOffAnswer, incompleteAnswer } from '../answer-errors.ts';
import { type ApiConnection, postForStream } from '../api-connection.ts';
import type { ApiConversation, CallResult, Emit, StepResult, TracedCall } from '../api-conversation.ts';
import type { LoadedPart } from '../opening-parts.ts';
import { replayHistory } from '../replay-history.ts';
import { anthropicMaxTokens, anthropicTemperature, anthropicThinking } from './anthropic-models.ts';
import { cutOffReasons, readMessage } from './read-message.ts';

const cached = { type: 'ephemeral' };

/** A turn over the Messages API. */
export class MessagesConversation implements ApiConversation {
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
