import { errorText } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Services } from '../../services.ts';
import { guarded } from '../../storage/log/log.ts';
import { errorResult, type ToolCallResult } from '../../tools/tool-result.ts';
import { scrubbedPreview } from '../journal/scrubbed-preview.ts';
import type { Turn } from './turn.ts';

interface ToolCall {
  name: string;
  args: JsonObject;
  callId: string;
  signal: AbortSignal;
}

/** A call of one of the runtime's tools. It never throws: the model reads every failure as the call's result. */
export async function callTool(
  services: Services,
  turn: Turn,
  { name, args, callId, signal }: ToolCall,
): Promise<ToolCallResult> {
  if (signal.aborted) return errorResult('The turn was stopped; this call did not run.');
  const { runId, work } = turn;
  const { agent, conversationId, taskId, origin } = work;
  const status = (note: string) => !signal.aborted && turn.show({ note });
  try {
    return await services.tools.call(
      name,
      args,
      { agent, runId, conversationId, taskId, origin, mode: agent.mode, signal, status },
      callId,
    );
  } catch (error) {
    // The registry journals what it runs; what it throws on, it has not run.
    const summary = scrubbedPreview(services.secrets, errorText(error), 2000);
    guarded(services.log, 'refused tool call not journalled', () => {
      services.runs.item(runId, { kind: 'tool_call', name, data: { callId }, effectStatus: 'failed' });
      services.runs.item(runId, { kind: 'tool_result', name, data: { callId, ok: false, summary } });
    });
    return errorResult(summary);
  }
}
