import { isPlainObject, type JsonObject, tryParseJson, wellFormedJson } from '../../../../common/json.ts';
import type { ModelCallError } from '../../../../common/models/model-call-error.ts';
import { type LocalServerKind, localServerKind } from '../../../models/http/context-size-error.ts';
import { modelErrorData } from '../../contract/engine-errors.ts';
import type { EngineRequest, Keepsake } from '../../contract/engine-request.ts';
import { wireToolName } from '../../shared/tool-calls.ts';
import { type CutOffCause, cutOffAnswer, incompleteAnswer } from '../answer-errors.ts';
import { type ApiConnection, answererOf, postForStream } from '../api-connection.ts';
import type { ApiConversation, CallResult, Emit, ModelCall, StepResult, TracedCall } from '../api-conversation.ts';
import { plainResult, returnedImages } from '../plain-results.ts';
import { replayHistory } from '../replay-history.ts';
import type { ThoughtfulAnswer } from '../services/kept-thoughts.ts';
import type { ServiceRules } from '../services/service-rules.ts';
import { betweenResultsAndUser, chatPart, joined } from './chat-content.ts';
import { compatibleTemperature } from './compatible-temperature.ts';
import { type EffortProfile, effortRequestFields } from './effort-profile.ts';
import type { LocalContextSizer } from './local-context-sizer.ts';
import { type Completion, readCompletion } from './read-completion.ts';

interface ChatStart {
  content: string | JsonObject[];
  profile: EffortProfile;
  rules: ServiceRules;
  sizer: LocalContextSizer;
}

/** A turn over chat completions. */
export class ChatConversation implements ApiConversation {
  readonly #fields: JsonObject;
  readonly #messages: JsonObject[];
  readonly #sizer: LocalContextSizer;
  readonly #kind?: LocalServerKind;
  readonly #rules: ServiceRules;
  readonly #by: string;
  #calls = 0;

  constructor(
    private readonly request: EngineRequest,
    private readonly connection: ApiConnection,
    { content, profile, rules, sizer }: ChatStart,
  ) {
    const { system, history, model } = request;
    this.#fields = { ...requestFields(request, profile), ...rules.fields?.(request) };
    this.#messages = system.stable ? [{ role: 'system', content: system.stable }] : [];
    this.#rules = rules;
    this.#by = answererOf(connection, model);
    replayHistory(
      { history, by: this.#by, callId: rules.callId },
      {
        input: (parts) => this.addUserText(parts.join('\n\n')),
        answer: (text, calls, kept) => this.#addAnswer(text, calls, kept),
        results: (results) => this.addResults(results),
      },
    );
    this.#addUser(content);
    this.#sizer = sizer;
    this.#kind = localServerKind(request.account.provider, connection.baseUrl);
  }

  async step(emit: Emit): Promise<StepResult> {
    const { provider } = this.request.account;
    const body = { ...this.#fields, messages: this.#messages };
    const response = await (provider === 'ollama' ? this.#postToSizedModel(body) : this.#post(body));
    const server = { provider, kind: this.#kind, isOwn: this.connection.isOwn };
    const answer = await readCompletion(response, server, emit);
    const { usage } = answer;
    // Held to a schema, some local models write their answer among their thoughts.
    const text = answer.text || (this.request.outputSchema ? answer.thought : '');
    const fault = answer.calls.length === 0 && endingFault({ ...answer, text });
    if (fault) throw fault;

    const wasCut = !answer.finishReason || /length/.test(answer.finishReason);
    const calls = answer.calls.map(({ id, name, arguments: args, extra }, index) => ({
      // Made-up ids count on through the whole history: the journal and later turns tell calls apart by them.
      id: id || this.#fitId(`call_${this.#calls + index}`),
      name,
      // A call without arguments may come without a character of them. So does one that was cut, which must not run.
      args: args.trim() || wasCut ? tryParseJson(args) : {},
      extra,
    }));
    const kept = calls.length > 0 ? this.#keep({ ...answer, calls }) : undefined;
    this.#addAnswer(text, calls, kept);
    return { text, calls, done: calls.length === 0, usage, kept };
  }

  addResults(results: CallResult[]): void {
    for (const { id, output } of results) this.#messages.push(toolMessage(id, plainResult(output)));
    const images = returnedImages(results);
    if (images.length > 0) this.#addUser(images.map(chatPart));
  }

  addUserText(text: string): void {
    this.#addUser(text);
  }

  injectTrace(calls: TracedCall[]): void {
    const fitting = calls.map((call) => ({ ...call, id: this.#fitId(call.id) }));
    this.#addAnswer('', fitting);
    this.#messages.push(...fitting.map(({ id, output }) => toolMessage(id, output)));
  }

  #keep(answer: ThoughtfulAnswer): Keepsake {
    const { thoughts } = this.#rules;
    return { by: this.#by, ...(thoughts?.keep(answer) ?? thoughts?.standIn?.(answer.calls, this.request.model)) };
  }

  #addAnswer(answered: string, calls: ModelCall[], kept?: Keepsake): void {
    this.#calls += calls.length;
    // Models answer with a blank now and then. Services refuse an answer in which nothing stands.
    const text = answered.trim() && answered;
    if (!text && calls.length === 0) return;
    const { thoughts } = this.#rules;
    const more = calls.length > 0 ? (kept ?? thoughts?.standIn?.(calls, this.request.model)) : undefined;
    const toolCalls = calls.map(({ id, name, args }) => ({
      id,
      type: 'function',
      // In the words of later turns, and an object even where the model's own were none: services refuse all else.
      function: { name, arguments: wellFormedJson(isPlainObject(args) ? args : {}) },
      ...more?.calls?.[id],
    }));
    this.#messages.push({
      role: 'assistant',
      content: text || null,
      tool_calls: calls.length > 0 ? toolCalls : undefined,
      ...more?.message,
    });
  }

  #addUser(content: string | JsonObject[]): void {
    const last = this.#messages.at(-1);
    if (this.#rules.alternates && last?.role === 'tool') {
      this.#messages.push({ role: 'assistant', content: betweenResultsAndUser });
    }
    if (this.#rules.alternates && last?.role === 'user') last.content = joined(last.content, content);
    else this.#messages.push({ role: 'user', content });
  }

  #fitId(id: string): string {
    return this.#rules.callId?.(id) ?? id;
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
      const { code, retryAfterMs } = modelErrorData(thrown) ?? {};
      const mayBeGone = code === 'bad_request' && retryAfterMs === undefined;
      if (!mayRepeat || model === request.model || !mayBeGone) throw thrown;
      this.#sizer.forget(connection, model);
      return this.#postToSizedModel(body, false);
    }
  }
}

/** The reasons for which an answer ended before it was whole; the empty one is none at all. */
const cutOffCauses = new Map<string, CutOffCause>([
  ['length', 'length'],
  ['model_length', 'length'],
  ['content_filter', 'filter'],
  ['insufficient_system_resource', 'lost'],
  ['error', 'lost'],
  ['', 'lost'],
]);

function endingFault({ text, finishReason = '', usage }: Completion): ModelCallError | undefined {
  const cause = cutOffCauses.get(finishReason);
  if (cause === 'lost' && !text) return incompleteAnswer();
  return cause && cutOffAnswer(cause, usage);
}

function requestFields(request: EngineRequest, profile: EffortProfile): JsonObject {
  const { model, effort, temperature, tools, outputSchema } = request;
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
    temperature: compatibleTemperature(model, temperature, effort),
    response_format: outputSchema && { type: 'json_schema', json_schema: { name: 'result', schema: outputSchema } },
  };
}

function toolMessage(id: string, content: string): JsonObject {
  return { role: 'tool', tool_call_id: id, content };
}
