import type { JsonObject } from '../../../../common/json.ts';
import { asText, wellFormedJson } from '../../../../common/json.ts';
import type { ReplayTarget } from '../../cli/replay/map-native-call.ts';
import type { ReplayedCall } from '../../cli/replay/replay-steps.ts';
import { replaySteps } from '../../cli/replay/replay-steps.ts';
import type { HistoryItem } from '../../contract/session-requests.ts';
import { wireToolName } from '../../shared/tool-calls.ts';

export function codexRebuildItems(items: readonly HistoryItem[], target: Omit<ReplayTarget, 'engine'>): JsonObject[] {
  return replaySteps(items, { ...target, engine: 'codex' }).flatMap<JsonObject>((step) => {
    if (step.type === 'message') return messageItem(step.role, step.text);
    if (step.type === 'call') return callItems(step);
    const summary = step.text.trim() ? [{ type: 'summary_text', text: step.text }] : [];
    return { type: 'reasoning', summary, encrypted_content: step.signature };
  });
}

export function messageItem(role: 'user' | 'assistant', text: string): JsonObject {
  return { type: 'message', role, content: [{ type: role === 'user' ? 'input_text' : 'output_text', text }] };
}

export function callItems({ as, name, args, callId, output }: Omit<ReplayedCall, 'type' | 'failed'>): JsonObject[] {
  // The provider refuses a longer id, which two ids of calls inside scripts can add up to.
  const call_id = callId.slice(-64);
  const call =
    as === 'custom'
      ? { type: 'custom_tool_call', name, input: asText(args.source) }
      : { type: 'function_call', name: wireToolName(name), arguments: wellFormedJson(args) };
  return [
    { ...call, call_id },
    { type: `${call.type}_output`, call_id, output },
  ];
}
