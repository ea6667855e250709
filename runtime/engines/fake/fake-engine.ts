import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { OstrelError } from '../../../common/errors.ts';
import { tryParseJson } from '../../../common/json.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import type { Environment } from '../../outside/addresses.ts';
import { resultText } from '../../tools/tool-result.ts';
import type { AccountCheck, Engine, ListedModel } from '../contract/engine.ts';
import { engineErrors } from '../contract/engine-errors.ts';
import { emitEvent } from '../contract/engine-event.ts';
import type { EngineRequest, EngineResult, SessionRef } from '../contract/engine-request.ts';
import type { ForkRequest } from '../contract/session-requests.ts';
import {
  blockParts,
  type MarkedCall,
  markedCalls,
  markers,
  promptParts,
  structuredAnswer,
  withoutMarkers,
} from './markers.ts';
import { ReceivedLines } from './received-lines.ts';

const fakeModel: ListedModel = {
  model: 'fake-1',
  name: 'Fake model',
  efforts: ['none', 'low', 'medium', 'high'],
  defaultEffort: 'medium',
};

const modelName = /^[a-zA-Z0-9][a-zA-Z0-9._:/-]{0,119}$/;
const maxModels = 20;
const maxKeptRequests = 500;
const pieceLength = 40;
const escapedLineStart = /^( *)\\(?=\[[^\]\n]{1,200}\]\s|·\s)/gm;

const interrupted: EngineResult = { stop: 'interrupted', text: '', error: engineErrors.cancelled() };
const limitReached: EngineResult = { stop: 'limit', text: '', error: engineErrors.limit(60_000) };
const modelFailed: EngineResult = { stop: 'error', text: '', error: engineErrors.failed() };

/**
 * Answers without a model, for tests and demonstrations. `OSTREL_FAKE_MODELS` names the models it lists;
 * `OSTREL_FAKE_PACE_MS` makes it pause after each tool call and each piece of text, as a model would.
 */
export class FakeEngine implements Engine {
  readonly id = 'fake';
  /** Nothing is kept outside of the runtime. */
  readonly deleteSession = undefined;
  readonly caps = { sessions: true, dynamicTools: true, rebase: true, structured: true, fork: true };
  /** The latest requests, for tests to read. */
  readonly turns: EngineRequest[] = [];
  readonly forks: ForkRequest[] = [];
  readonly #received = new ReceivedLines();
  readonly #running = new Map<string, FakeTurn>();
  #sessions = 0;

  constructor(
    /** Answers every run in the engine's place. */
    private readonly script?: (request: EngineRequest) => EngineResult | Promise<EngineResult>,
    private readonly env: Environment = {},
  ) {}

  async listModels(): Promise<ListedModel[]> {
    const names = (this.env.OSTREL_FAKE_MODELS ?? '').split(',').map((name) => name.trim());
    const models = [...new Set(names.filter((name) => modelName.test(name)))]
      .slice(0, maxModels)
      .map((model) => (model === fakeModel.model ? fakeModel : { model, name: model, efforts: [] }));
    return models.length > 0 ? models : [fakeModel];
  }

  async checkAccount(): Promise<AccountCheck> {
    return { state: 'ok', plan: 'test' };
  }

  async run(request: EngineRequest): Promise<EngineResult> {
    if (this.turns.push(request) > maxKeptRequests) this.turns.shift();
    if (this.script) return this.script(request);

    const session = request.session ?? { ref: `fake-session-${++this.#sessions}`, generation: 1 };
    const key = `${request.agentId}\n${session.ref}`;
    const input = request.input.flatMap((item) => (item.type === 'text' ? item.text : [])).join('\n');
    const fresh = this.#received.fresh(key, input);
    const turn = new FakeTurn(request, Number(this.env.OSTREL_FAKE_PACE_MS) || 0);
    this.#running.set(request.runId, turn);
    try {
      const result = await turn.play(input, fresh.text);
      const stoppedForGood = result.stop === 'interrupted' && !willBeTakenUp(request.signal);
      if (stoppedForGood || (result.stop === 'done' && fresh.held)) this.#received.add(key, fresh.text);
      else if (result.stop === 'done') this.#received.forget(key);
      return { ...result, session };
    } finally {
      this.#running.delete(request.runId);
    }
  }

  async steer(runId: string, text: string): Promise<boolean> {
    return this.#running.get(runId)?.steer(text) ?? false;
  }

  async fork(request: ForkRequest): Promise<SessionRef> {
    return { ref: `fake-fork-${this.forks.push(request)}`, generation: 1 };
  }

  async dispose(): Promise<void> {}
}

function willBeTakenUp({ reason }: AbortSignal): boolean {
  const stopKind = reason instanceof OstrelError ? reason.details?.stopKind : undefined;
  return stopKind === 'urgent' || stopKind === 'shutdown';
}

/** One turn of the fake engine: it echoes what is new and plays the markers in it. */
class FakeTurn {
  /** Absent once the answer stands: a text steered in after that would be lost. */
  #steered: string[] | undefined = [];
  #toolCalls = 0;

  constructor(
    private readonly request: EngineRequest,
    private readonly paceMs: number,
  ) {}

  steer(text: string): boolean {
    return this.#steered?.push(text) !== undefined;
  }

  async play(input: string, fresh: string): Promise<EngineResult> {
    const { signal, outputSchema } = this.request;
    if (signal.aborted) return interrupted;
    if (fresh.includes('[[limit]]')) return limitReached;
    if (fresh.includes('[[fail]]')) return modelFailed;
    const [hang] = outputSchema ? [] : markedCalls(fresh, markers.hang);
    if (hang && !toldToVerify(input, hang.name)) return this.#hang(hang);

    const parts = hang ? [`${hang.name} not started again: its effect is unknown, so I verify first.`] : [];
    parts.push(...(await this.#markedParts(fresh)));
    const echo = withoutMarkers(fresh);
    if (echo || parts.length === 0) parts.unshift(echoOf(echo || fresh || '(no new input)'));
    parts.push(...(await this.#steeredParts()));

    const text = parts.join('\n\n');
    await this.#stream(text);
    if (signal.aborted) return interrupted;
    const usage = { inputTokens: input.length, outputTokens: text.length };
    emitEvent(this.request, { type: 'usage', ...usage });
    return { text, stop: 'done', usage, ...(outputSchema && { structured: structuredAnswer(fresh) }) };
  }

  async #hang(call: MarkedCall): Promise<EngineResult> {
    const aborted = once(this.request.signal, 'abort');
    emitEvent(this.request, { type: 'tool_start', callId: 'fake_hang_1', ...call, own: true });
    await aborted;
    return interrupted;
  }

  async #markedParts(text: string): Promise<string[]> {
    const { stable, volatile } = this.request.system;
    const parts = await this.#toolParts(text);
    for (const [index, call] of markedCalls(text, markers.size, volatile).entries()) {
      const { output, error } = await this.#call(call, `fake_size_${index + 1}`);
      const parsed = tryParseJson(output);
      const items = Array.isArray(parsed) ? parsed.length : undefined;
      const size = { chars: output.length, items, truncated: output.includes('[output truncated'), error };
      parts.push(`${call.name} size → ${JSON.stringify(size)}`);
    }
    return [...parts, ...promptParts(text, `${stable}\n${volatile}`), ...blockParts(text)];
  }

  async #toolParts(text: string): Promise<string[]> {
    const parts: string[] = [];
    for (const call of markedCalls(text, markers.tool, this.request.system.volatile)) {
      const { output } = await this.#call(call, `fake_call_${++this.#toolCalls}`);
      parts.push(`${call.name} → ${cutText(output, 2000)}`);
    }
    return parts;
  }

  async #steeredParts(): Promise<string[]> {
    const parts: string[] = [];
    for (const text of this.#steered ?? []) {
      parts.push(...(await this.#toolParts(text)));
      const rest = text.replace(markers.tool, '').trim();
      if (rest) parts.push(`Echo: ${rest}`);
    }
    this.#steered = undefined;
    return parts;
  }

  async #call({ name, args }: MarkedCall, callId: string): Promise<{ output: string; error: boolean }> {
    emitEvent(this.request, { type: 'tool_start', callId, name, args, own: false });
    const result = await this.request.callTool(name, args, callId);
    const output = resultText(result);
    emitEvent(this.request, { type: 'tool_end', callId, ok: !result.isError, summary: cutText(output, 120) });
    await this.#pause();
    return { output, error: result.isError === true };
  }

  async #stream(text: string): Promise<void> {
    for (let from = 0; from < text.length && !this.request.signal.aborted; from += pieceLength) {
      emitEvent(this.request, { type: 'text', delta: text.slice(from, from + pieceLength) });
      await this.#pause();
    }
  }

  async #pause(): Promise<void> {
    if (this.paceMs > 0) await sleep(this.paceMs, undefined, { signal: this.request.signal }).catch(() => {});
  }
}

function echoOf(text: string): string {
  return `Echo: ${text.replace(escapedLineStart, '$1')}`;
}

function toldToVerify(input: string, tool: string): boolean {
  return input
    .split('\n')
    .some((line) => /^- .+ ([\w.-]+): .*verify before repeating$/.exec(line.trim())?.[1] === tool);
}
