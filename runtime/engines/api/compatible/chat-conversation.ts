import {
  asNumber,
  asObject,
  asObjects,
  asText,
  isGiven,
  isPlainObject,
  type JsonObject,
  tryParseJson,
  wellFormedJson,
} from '../../../../common/json.ts';
import { ModelCallError, type TokenUsage } from '../../../../common/models/model-call-error.ts';
import { type LocalServerKind, localServerKind } from '../../../models/http/context-size-error.ts';
import { errorInAnswer } from '../../../models/http/error-from-response.ts';
import { sseEvents } from '../../../models/http/sse-events.ts';
import { modelErrorData } from '../../contract/engine-errors.ts';
import type { EngineRequest, Keepsake } from '../../contract/engine-request.ts';
import { wireToolName } from '../../shared/tool-calls.ts';
import { type CutOffCause, cutOffAnswer, incompleteAnswer } from '../answer-errors.ts';
import { type ApiConnection, answererOf, postForStream } from '../api-connection.ts';
import type { ApiConversation, CallResult, Emit, ModelCall, StepResult, TracedCall } from '../api-conversation.ts';
import { plainResult, returnedImages } from '../plain-results.ts';
import { replayHistory } from '../replay-history.ts';
import { addDetail, type ThoughtfulAnswer } from '../services/kept-thoughts.ts';
import type { ServiceRules } from '../services/service-rules.ts';
import { betweenResultsAndUser, chatPart, joined } from './chat-content.ts';
import { compatibleTemperature } from './compatible-temperature.ts';
import { type EffortProfile, effortRequestFields } from './effort-profile.ts';
import type { LocalContextSizer } from './local-context-sizer.ts';

const maxCostUsd = 10_000;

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

interface Completion {
  text: string;
  /** What the model thought, as far as the service shows it. */
  thought: string;
  /** OpenRouter's form of the thoughts. */
  details: JsonObject[];
  calls: StreamedCall[];
  finishReason?: string;
  usage?: TokenUsage;
}

/** Reads one streamed chat completion. */
async function readCompletion(
  response: Response,
  { provider, ...server }: { provider: string; kind?: LocalServerKind; isOwn?: boolean },
  emit: Emit,
): Promise<Completion> {
  const completion: Completion = { text: '', thought: '', details: [], calls: [] };
  const calls = new StreamedCalls();
  for await (const { data } of sseEvents(response)) {
    if (data === '[DONE]') {
      // Some servers give no reason for the end, but do say that it is one.
      if (completion.text) completion.finishReason ||= 'stop';
      break;
    }
    const event = asObject(data);
    // Google sends its errors in a list.
    if (Array.isArray(data) || isGiven(event.error) || event.object === 'error') {
      throw new ModelCallError(errorInAnswer(data, server));
    }
    const [choice = {}] = asObjects(event.choices);
    const usage = [event.usage, choice.usage, asObject(event.x_groq).usage].find(isPlainObject);
    if (usage) completion.usage = compatibleUsage(usage, provider);
    completion.finishReason = asText(choice.finish_reason) || completion.finishReason;
    // An answer that did not stream has a message.
    const delta = asObject(choice.delta ?? choice.message);
    const { text, thought } = saidIn(delta);
    completion.thought += thought;
    if (thought) emit({ type: 'reasoning', delta: thought });
    completion.text += text;
    if (text) emit({ type: 'text', delta: text });
    for (const piece of asObjects(delta.reasoning_details)) addDetail(completion.details, piece);
    for (const piece of asObjects(delta.tool_calls)) calls.add(piece);
  }
  return { ...completion, calls: calls.all };
}

/** Content may come as a list of parts, with the thoughts among them. A refusal may be all that is said. */
function saidIn({ content, refusal, reasoning, reasoning_content }: JsonObject): { text: string; thought: string } {
  const textOf = (value: unknown): string =>
    asText(value) ||
    asObjects(value)
      .map((part) => asText(part.text))
      .join('');
  const thoughts = asObjects(content).map((part) => textOf(part.thinking));
  const thought = typeof reasoning_content === 'string' ? reasoning_content : asText(reasoning);
  return { text: textOf(content) || asText(refusal), thought: thought || thoughts.join('') };
}

function compatibleUsage(usage: JsonObject, provider: string): TokenUsage {
  const costUsd = provider === 'openrouter' ? openRouterCost(usage) : undefined;
  const cached = [
    asObject(usage.prompt_tokens_details).cached_tokens,
    usage.prompt_cache_hit_tokens,
    usage.cached_tokens,
  ];
  const cachedInputTokens = cached.map(asNumber).find(Boolean);
  return {
    inputTokens: asNumber(usage.prompt_tokens) ?? 0,
    outputTokens: asNumber(usage.completion_tokens) ?? 0,
    ...(cachedInputTokens && { cachedInputTokens }),
    ...(costUsd !== undefined && { costUsd }),
  };
}

/** With the person's own key at the model's maker, `cost` is only OpenRouter's fee. */
function openRouterCost(usage: JsonObject): number | undefined {
  const cost = asNumber(usage.cost);
  if (cost === undefined || cost < 0) return undefined;
  const upstream = usage.is_byok === true ? asNumber(asObject(usage.cost_details).upstream_inference_cost) : 0;
  const total = cost + Math.max(0, upstream ?? 0);
  return total <= maxCostUsd ? total : undefined;
}

interface StreamedCall {
  id: string;
  name: string;
  arguments: string;
  /** What the service hung on the call. */
  extra?: JsonObject;
}

/**
 * Puts the streamed pieces of calls together. Services number them alike or not at all, and repeat a call's id and name
 * in its later pieces or leave them out.
 */
export class StreamedCalls {
  /** In the order in which they began. */
  readonly all: (StreamedCall & { index?: number })[] = [];

  add(piece: JsonObject): void {
    const { name, arguments: args } = asObject(piece.function);
    const news = { id: asText(piece.id).trim(), name: asText(name).trim(), arguments: asText(args) };
    const index = asNumber(piece.index);
    const open = index === undefined ? this.all.at(-1) : this.all.findLast((call) => call.index === index);
    const call = open && !beginsAnew(open, news) ? open : { id: '', name: '', arguments: '', index };
    if (call !== open) this.all.push(call);
    call.id ||= news.id;
    call.name ||= news.name;
    call.arguments += news.arguments;
    if (isPlainObject(piece.extra_content)) call.extra = piece.extra_content;
  }
}

function beginsAnew(open: StreamedCall, { id, name, arguments: args }: StreamedCall): boolean {
  if (!id && !name) return false;
  const isOther =
    (id !== '' && open.id !== '' && id !== open.id) || (name !== '' && open.name !== '' && name !== open.name);
  if (!open.arguments) return isOther && name !== '';
  if (!open.arguments.trimEnd().endsWith('}') || tryParseJson(open.arguments) === undefined) return false;
  return args.trimStart().startsWith('{') || (isOther && name !== '');
}
