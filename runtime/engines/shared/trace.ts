import type { EngineRequest, InputItem, TraceCall } from '../contract/engine-request.ts';

export function hasTraceCalls(trace: EngineRequest['trace']): trace is { calls: TraceCall[] } {
  return trace !== undefined && trace.calls.length > 0;
}

/** The id of an earlier tool call that is handed to a model as if it had made it. */
export function traceCallId(runId: string, n: number): string {
  return `sc_${runId.replace(/[^\w-]/g, '').slice(-24) || 'turn'}_${n}`;
}

/** For an engine that cannot take the calls as calls. */
export function traceAsText(calls: readonly TraceCall[]): InputItem {
  const block = ({ tool, args, output }: TraceCall) =>
    `<tool_call name="${tool}" args='${JSON.stringify(args)}'>\n<tool_output>\n${output}\n</tool_output>\n</tool_call>`;
  return { type: 'text', text: calls.map(block).join('\n') };
}
