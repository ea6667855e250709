import type { JsonObject } from '../../common/json.ts';
import type { Services } from '../../runtime/services.ts';
import type { ToolCaller } from '../../runtime/tools/tool-context.ts';
import { resultText } from '../../runtime/tools/tool-result.ts';

/**
 * Starts a run of the agent, and gives the function by which it calls tools through the real pipeline:
 * `const call = toolsOf(services, mara, { conversationId })`, then `(await call('chat.read', {})).text`.
 */
export function toolsOf(services: Services, agentId: string, turn: Partial<ToolCaller> = {}) {
  const agent = services.agents.require(agentId);
  const { conversationId, taskId } = turn;
  const runId = turn.runId ?? services.runs.start({ agentId, trigger: 'message', conversationId, taskId }).id;
  const stop = new AbortController();
  const caller: ToolCaller = { agent, runId, mode: agent.mode, signal: stop.signal, status() {}, ...turn };
  let calls = 0;
  const call = async (name: string, args: JsonObject = {}, callId = `call_${++calls}`) => {
    const result = await services.tools.call(name, args, caller, callId);
    return { ...result, isError: result.isError ?? false, text: resultText(result) };
  };
  return Object.assign(call, {
    turn: caller,
    /** Stops the turn, as the person's Stop does. */
    stop: () => stop.abort(new Error('The turn was stopped.')),
    items: () => services.runs.items(runId),
  });
}
