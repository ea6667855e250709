import type { EngineRequest, TraceCall } from '../contract/engine-request.ts';

export function hasTraceCalls(trace: EngineRequest['trace']): trace is { calls: TraceCall[] } {
  return trace !== undefined && trace.calls.length > 0;
}

/** The id of an earlier tool call that is handed to a model as if it had made it. */
export function traceCallId(runId: string, n: number): string {
  return `sc_${runId.replace(/[^\w-]/g, '').slice(-24) || 'turn'}_${n}`;
}
