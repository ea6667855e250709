import type { JsonObject } from '../../../common/json.ts';
import { freeName } from '../../../common/text/free-name.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { learnTool } from '../../tools/offer/learned-tools.ts';
import { callKey } from '../../tools/pipeline/call-journal.ts';
import { stoppedBeforeCall } from '../../tools/pipeline/run-pipeline.ts';
import type { ToolCaller } from '../../tools/tool-context.ts';
import { errorResult, type ToolCallResult } from '../../tools/tool-result.ts';
import { toolNameOf } from '../../tools/wire-names.ts';
import type { Turn } from './turn.ts';

/** One attempt of a turn as its tools see it, whether the engine calls them itself or over MCP. */
export function toolCallerOf(services: Services, turn: Turn, signal: AbortSignal): ToolCaller {
  const { runId, route, work } = turn;
  const { agent, conversationId, taskId, origin, split } = work;
  const status = (note: string) => !signal.aborted && turn.show({ note });
  return {
    agent,
    runId,
    conversationId,
    taskId,
    origin,
    split,
    mode: agent.mode,
    modelId: route.modelId,
    longestCallMs: services.engines.get(route.engine).longestCallMs?.(route.account),
    signal,
    status,
  };
}

interface EngineCall {
  name: string;
  args: JsonObject;
  callId: string;
  /** The model was shown the tool whole. One that was only named to it is learned by its use. */
  isOffered: boolean;
}

/** It never throws: the model reads every failure as the call's result. */
export async function callTool(
  services: Services,
  caller: ToolCaller,
  { name: spelled, args, callId, isOffered }: EngineCall,
): Promise<ToolCallResult> {
  if (caller.signal.aborted) return errorResult(stoppedBeforeCall);
  const name = toolNameOf(services.tools, spelled);
  const result = await services.tools.call(name, args, caller, callId);
  if (!isOffered && !result.isError)
    guarded(services.log, 'tool not learned', () => learnTool(services, caller.agent.id, name));
  return result;
}

/**
 * The pipeline answers an id that the run has used with the earlier result. Only an engine with sessions ever hands
 * a call in twice; from the others a known id is a new call, of a server or an attempt that counts from 0 again.
 */
export function unusedCallId({ runs }: Services, runId: string, given: string): string {
  const isUsed = (callId: string) => runs.itemByKey(callKey({ runId, callId })) !== undefined;
  return freeName(given, isUsed, { mark: '_' });
}
