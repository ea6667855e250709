import { type JsonObject, tryParseJson } from '../../../../common/json.ts';
import { type LocalServerKind, localServerKind } from '../../../models/http/context-size-error.ts';
import { modelErrorData } from '../../contract/engine-errors.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import { wireToolName } from '../../shared/tool-calls.ts';
import { cutOffAnswer, incompleteAnswer } from '../answer-errors.ts';
import { type ApiConnection, postForStream } from '../api-connection.ts';
import type { ApiConversation, CallResult, Emit, StepResult, TracedCall } from '../api-conversation.ts';
import { plainResult, returnedImages } from '../plain-results.ts';
import { replayHistory } from '../replay-history.ts';
import { chatPart } from './chat-content.ts';
import { compatibleTemperature } from './compatible-temperature.ts';
import { type EffortProfile, effortRequestFields } from './effort-profile.ts';
import type { LocalContextSizer } from './local-context-sizer.ts';
import { readCompletion, type StreamedCall } from './read-completion.ts';

interface ChatStart {
  content: string | JsonObject[];
  profile: EffortProfile;
  sizer: LocalContextSizer;
}

/** A turn over chat completions. */
export class ChatConversation implements ApiConversation {
  readonly #fields: JsonObject;
  readonly #messages: JsonObject[];
  readonly #sizer: LocalContextSizer;
  readonly #kind?: LocalServerKind;
  #calls = 0;

  constructor(
    private readonly request: EngineRequest,
    private readonly connection: ApiConnection,
    { content, profile, sizer }: ChatStart,
  ) {
    const { stable } = request.system;
    this.#fields = requestFields(request, profile);
    this.#messages = stable ? [{ role: 'system', content: stable }] : [];
    replayHistory(request.history, {
      input: (parts) => this.addUserText(parts.join('\n\n')),
      answer: (text, calls) => this.#messages.push(assistantMessage(text, calls.map(asStreamed))),
      results: (results) => this.addResults(results),
    });
    this.#messages.push({ role: 'user', content });
    this.#sizer = sizer;
    this.#kind = localServerKind(request.account.provider, connection.baseUrl);
  }

  async step(emit: Emit): Promise<StepResult> {
    const { provider } = this.request.account;
    const body = { ...this.#fields, messages: this.#messages };
    const response = await (provider === 'ollama' ? this.#postToSizedModel(body) : this.#post(body));
    const { text, finishReason, usage, ...answer } = await readCompletion(
      response,
      { provider, kind: this.#kind },
      emit,
    );
    if (!finishReason && !text && answer.calls.size === 0) throw incompleteAnswer();
    if (finishReason === 'length' && answer.calls.size === 0) throw cutOffAnswer('length', usage);

    // Made-up ids count on through the turn: the journal tells calls apart by them.
    const streamed = [...answer.calls.values()].map((call) => ({ ...call, id: call.id || `call_${this.#calls++}` }));
    this.#messages.push(assistantMessage(text, streamed));
    const calls = streamed.map(({ id, name, arguments: args }) => ({ id, name, args: tryParseJson(args) }));
    return { text, calls, done: calls.length === 0, usage };
  }

  addResults(results: CallResult[]): void {
    for (const { id, output } of results) this.#messages.push(toolMessage(id, plainResult(output)));
    const images = returnedImages(results);
    if (images.length > 0) this.#messages.push({ role: 'user', content: images.map(chatPart) });
  }

  addUserText(text: string): void {
    this.#messages.push({ role: 'user', content: text });
  }

  injectTrace(calls: TracedCall[]): void {
    const made = calls.map(asStreamed);
    this.#messages.push(assistantMessage('', made), ...calls.map(({ id, output }) => toolMessage(id, output)));
  }

  #post(body: JsonObject): Promise<Response> {
    return postForStream(this.connection, '/chat/completions', body, this.request.signal, this.#kind);
  }

  /** The person may have deleted the sized model since it was made, so a refusal makes it once more. */
  async #postToSizedModel(body: JsonObject, mayRepeat = true): Promise<Response> {
    const { connection, request } = this;
    const model = await this.#sizer.modelFor(connection, request.model, JSON.stringify(body).length, request.signal);
    try {
      return await this.#post({ ...body, model });
    } catch (thrown) {
      if (!mayRepeat || model === request.model || modelErrorData(thrown)?.code !== 'bad_request') throw thrown;
      this.#sizer.forget(connection, model);
      return this.#postToSizedModel(body, false);
    }
  }
}

function requestFields(request: EngineRequest, profile: EffortProfile): JsonObject {
  const { account, model, effort, temperature, tools, outputSchema } = request;
  const offered = tools.map(({ name, description, inputSchema }) => ({
    type: 'function',
    function: { name: wireToolName(name), description, parameters: inputSchema },
  }));
  return {
    model,
    stream: true,
    stream_options: { include_usage: true },
    tools: offered.length > 0 ? offered : undefined,
    ...effortRequestFields(profile, effort),
    ...(account.provider === 'ollama' && effort === 'none' && { reasoning_effort: effort }),
    usage: account.provider === 'openrouter' ? { include: true } : undefined,
    temperature: compatibleTemperature(model, temperature, effort),
    response_format: outputSchema && { type: 'json_schema', json_schema: { name: 'result', schema: outputSchema } },
  };
}

function asStreamed({ id, name, args }: TracedCall): StreamedCall {
  return { id, name, arguments: JSON.stringify(args) };
}

function assistantMessage(text: string, calls: StreamedCall[]): JsonObject {
  const toolCalls = calls.map(({ id, ...call }) => ({ id, type: 'function', function: call }));
  return { role: 'assistant', content: text || null, tool_calls: calls.length > 0 ? toolCalls : undefined };
}

function toolMessage(id: string, content: string): JsonObject {
  return { role: 'tool', tool_call_id: id, content };
}
