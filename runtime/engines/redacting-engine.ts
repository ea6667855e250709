import type { ErrorData } from '../../common/errors.ts';
import { type Masker, maskStrings } from '../../common/redaction/mask-strings.ts';
import type { ToolCallResult } from '../tools/tool-result.ts';
import type { Engine } from './contract/engine.ts';
import type { EngineRequest, EngineResult, InputItem, PastMessage, TraceCall } from './contract/engine-request.ts';
import type { HistoryItem } from './contract/session-requests.ts';

export interface Surroundings {
  /** Asked at each use, so that a masker set up later is used from then on. */
  masker(): Masker | undefined;
  /** Hears of every failure, whatever the model was asked for. */
  failed?(request: Pick<EngineRequest, 'account' | 'model'>, error: ErrorData): void;
}

type Mask = <T>(value: T) => T;

/** The engine, with every text on its way in masked. All else reads through, and absent operations stay absent. */
export function redactingEngine(engine: Engine, { masker, failed }: Surroundings): Engine {
  const mask: Mask = (value) => {
    const current = masker();
    return current ? maskStrings(value, current) : value;
  };
  const { steer, tell, keepOpen, rebuild } = engine;
  const masked: Partial<Engine> = {
    async run(request) {
      const result = maskError(await engine.run(maskRequest(request, mask)), mask);
      if (result.error) failed?.(request, result.error);
      return result;
    },
    steer: steer && ((runId, text, ...how) => steer.call(engine, runId, mask(text), ...how)),
    tell: tell && ((runId, call) => tell.call(engine, runId, maskCall(call, mask))),
    keepOpen: keepOpen && ((request) => keepOpen.call(engine, { ...request, system: mask(request.system) })),
    rebuild:
      rebuild &&
      ((request) => {
        const items = request.items.map((item) => maskHistoryItem(item, mask));
        return rebuild.call(engine, { ...request, system: mask(request.system), items });
      }),
  };
  return new Proxy(engine, {
    get(_, name) {
      if (Object.hasOwn(masked, name)) return Reflect.get(masked, name);
      const member = Reflect.get(engine, name);
      return typeof member === 'function' ? member.bind(engine) : member;
    },
  });
}

function maskRequest(request: EngineRequest, mask: Mask): EngineRequest {
  const maskItem = (item: InputItem) => ('text' in item && item.text ? { ...item, text: mask(item.text) } : item);
  return {
    ...request,
    mask,
    system: mask(request.system),
    history: request.history?.map((message) => maskPast(message, mask)),
    input: request.input.map(maskItem),
    trace: request.trace && { calls: request.trace.calls.map((call) => maskCall(call, mask)) },
    callTool: async (...call) => maskResult(await request.callTool(...call), mask),
  };
}

/** A provider may quote what it refuses, and a failure's words go into the chat and the journal. */
function maskError(result: EngineResult, mask: Mask): EngineResult {
  return result.error ? { ...result, error: mask(result.error) } : result;
}

function maskPast(message: PastMessage, mask: Mask): PastMessage {
  if (message.role === 'user') return { ...message, parts: mask(message.parts) };
  const { text, calls, kept } = message;
  const isClean = JSON.stringify(mask(kept)) === JSON.stringify(kept);
  return {
    ...message,
    text: mask(text),
    calls: calls.map((call) => maskCall(call, mask)),
    kept: isClean ? kept : undefined,
  };
}

function maskCall<Call extends Pick<TraceCall, 'args' | 'output'>>(call: Call, mask: Mask): Call {
  return { ...call, args: mask(call.args), output: mask(call.output) };
}

function maskResult(result: ToolCallResult, mask: Mask): ToolCallResult {
  const content = result.content.map((part) => (part.type === 'text' ? { ...part, text: mask(part.text) } : part));
  return { ...result, content, structured: mask(result.structured) };
}

function maskHistoryItem(item: HistoryItem, mask: Mask): HistoryItem {
  const { text, stamp, calls, call } = item;
  return { ...item, ...mask({ text, stamp, calls }), call: call && maskCall(call, mask) };
}
