import { isPlainObject, tryParseJson } from '../../../common/json.ts';
import { ModelCallError } from '../../../common/models/model-call-error.ts';
import { maskStrings } from '../../../common/redaction/mask-strings.ts';
import { redactKey } from '../../models/http/redact-key.ts';
import { UsageTally } from '../../models/http/usage-tally.ts';
import { errorResult, type ToolCallResult } from '../../tools/tool-result.ts';
import type { SteerHaste } from '../contract/engine.ts';
import { engineErrors, modelErrorData, turnStop } from '../contract/engine-errors.ts';
import { emitEvent } from '../contract/engine-event.ts';
import type { EngineRequest, EngineResult } from '../contract/engine-request.ts';
import {
  hasTraceCalls,
  safeToolCall,
  toolResultText,
  traceCallId,
  WireToolNames,
  wireToolName,
} from '../shared/tool-calls.ts';
import type { ApiConversation, CallResult, Emit, ModelCall, StepResult } from './api-conversation.ts';

const maxSteps = 40;
const summaryLength = 120;

type Ending = Pick<EngineResult, 'stop' | 'error' | 'structured'>;

/** One turn over a model's API: ask, run the calls of the answer, and ask again until the model has none. */
export class ToolLoop {
  readonly #names: WireToolNames;
  readonly #tally = new UsageTally();
  readonly #texts: string[] = [];
  /** The lines that wait for the next request. Absent while the turn takes none. */
  #steered?: { text: string; taken?(): void; haste: SteerHaste }[];

  constructor(
    private readonly request: EngineRequest,
    private readonly key: string | undefined,
  ) {
    this.#names = new WireToolNames(request.tools);
  }

  steer(text: string, taken?: () => void, haste: SteerHaste = 'now'): boolean {
    return text.trim() !== '' && this.#steered?.push({ text, taken, haste }) !== undefined;
  }

  recall(taken: () => void): boolean {
    const at = this.#steered?.findIndex((line) => line.taken === taken) ?? -1;
    return at >= 0 && this.#steered?.splice(at, 1).length === 1;
  }

  async run(start: () => Promise<ApiConversation>): Promise<EngineResult> {
    const ending = await this.#converse(start).catch((thrown) => {
      if (thrown instanceof ModelCallError && thrown.usage) this.#tally.add(thrown.usage);
      const { stop, error } = turnStop(thrown, this.request.signal);
      // A server of the person's own may quote the key.
      return { stop, error: maskStrings(error, (text) => redactKey(text, this.key)) };
    });
    return { text: redactKey(this.#texts.join('\n\n'), this.key).trim(), usage: this.#tally.result(), ...ending };
  }

  async #converse(start: () => Promise<ApiConversation>): Promise<Ending> {
    const { runId, trace, outputSchema } = this.request;
    const conversation = await start();
    if (hasTraceCalls(trace)) {
      conversation.injectTrace(
        trace.calls.map((call, index) => ({
          ...call,
          id: traceCallId(runId, index + 1),
          name: wireToolName(call.tool),
        })),
      );
    }
    if (!outputSchema) this.#steered = [];
    try {
      let paused = false;
      for (let count = 0; count < maxSteps; count++) {
        const step = await this.#step(conversation, paused);
        paused = step.continue === true;
        if (paused) continue;
        if (step.calls.length === 0 && this.#steered?.some(({ haste }) => haste !== 'any')) {
          emitEvent(this.request, { type: 'answered' });
          continue;
        }
        if (step.done || step.calls.length === 0) {
          return { stop: 'done', ...(outputSchema && { structured: tryParseJson(redactKey(step.text, this.key)) }) };
        }
        const results: CallResult[] = [];
        for (const call of step.calls) results.push({ id: call.id, output: await this.#answerCall(call) });
        conversation.addResults(results);
      }
      throw new ModelCallError(engineErrors.outOfSteps());
    } finally {
      // In the same tick as the last look at the list, so that no line is taken and then left unread.
      this.#steered = undefined;
    }
  }

  async #step(conversation: ApiConversation, resumed: boolean): Promise<StepResult> {
    this.request.signal.throwIfAborted();
    const lines = (resumed ? undefined : this.#steered?.splice(0)) ?? [];
    if (lines.length > 0) conversation.addUserText(lines.map(({ text }) => text).join('\n\n'));
    this.request.beforeDispatch?.();
    const emit = this.#stepEmitter();
    let hasText = false;
    // Before the first word of the answer goes out: whoever delivers it asks what the model has read.
    const confirmLines = () => {
      for (const { taken } of lines.splice(0)) taken?.();
    };
    const watched: Emit = (event) => {
      if (event.type === 'text' || event.type === 'reasoning') confirmLines();
      hasText ||= event.type === 'text';
      emit(event);
    };
    const step = await conversation.step(watched).catch((thrown) => {
      if (hasText || !modelErrorData(thrown)?.details?.onceMore) throw thrown;
      this.request.beforeDispatch?.();
      return conversation.step(emit);
    });
    this.#tally.add(step.usage);
    emitEvent(this.request, { type: 'spent', usage: this.#tally.result() });
    if (step.text) this.#texts.push(step.text);
    confirmLines();
    const calls = step.calls.flatMap(({ name, args }) => {
      const called = this.#names.called(name);
      return called && isPlainObject(args) ? { name: called, args } : [];
    });
    this.request.onStep?.(redactKey(step.text, this.key), step.kept, calls);
    return step;
  }

  /** The streamed text has the same blank lines between steps as the result, or a block's fence would start mid-line. */
  #stepEmitter(): Emit {
    let gap = this.#texts.length > 0 ? '\n\n' : '';
    return (event) => {
      if (event.type !== 'text' && event.type !== 'reasoning') return emitEvent(this.request, event);
      if (!event.delta) return;
      const delta = redactKey(event.delta, this.key);
      emitEvent(this.request, { ...event, delta: event.type === 'text' ? gap + delta : delta });
      if (event.type === 'text') gap = '';
    };
  }

  async #answerCall(call: ModelCall): Promise<ToolCallResult> {
    const { id: callId, name: wireName, args } = call;
    const { request } = this;
    request.signal.throwIfAborted();
    const name = this.#names.called(wireName);
    // A call that is not run, too, ends the words before it, and counts when it is made again and again.
    const shown = { name: name ?? wireName, args: isPlainObject(args) ? args : {} };
    emitEvent(request, { type: 'tool_start', callId, ...shown, own: false });
    const output = await this.#outputOf(call, name);
    emitEvent(request, {
      type: 'tool_end',
      callId,
      ok: !output.isError,
      summary: toolResultText(output, summaryLength),
      ...exitCodeOf(output),
    });
    return output;
  }

  async #outputOf({ id, name: wireName, args }: ModelCall, name: string | undefined): Promise<ToolCallResult> {
    if (!name) return errorResult(`Unknown tool: ${wireName}`);
    if (!isPlainObject(args)) {
      return errorResult('Tool arguments must be a valid JSON object. Correct the arguments and try again.');
    }
    if (this.#steered?.some(({ haste }) => haste === 'now'))
      return errorResult('Not run: a new message arrived. Read it and decide again before doing this.');
    // The conversation keeps the arguments too, and must send them again as they were.
    return safeToolCall(this.request.callTool, name, structuredClone(args), id);
  }
}

function exitCodeOf({ structured }: ToolCallResult): { exitCode?: number } {
  const exitCode = isPlainObject(structured) ? structured.exitCode : undefined;
  return typeof exitCode === 'number' ? { exitCode } : {};
}
