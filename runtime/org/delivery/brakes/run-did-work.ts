import { asText } from '../../../../common/json.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { failedCalls } from '../../../splits/step-lines.ts';

interface ToolUse {
  name: string;
  /** One of the engine's own tools. */
  native: boolean;
  category?: unknown;
  ok: boolean;
}

const scriptSteps = ['exec', 'wait'];
/** By its name, one of an engine's own tools only looks something up. */
export const readingTool =
  /^(?:mcp__.+?__)?(?:read|view|grep|glob|ls|list|search|find|web_?search|web_?fetch|fetch|todo_?read|notebook_?read)$/i;
const organisingTool = /^(?:tasks|schedules|agents|human)\./;

export function countsAsWork({ name, native, category, ok }: ToolUse): boolean {
  if (!ok) return false;
  if (native) return !scriptSteps.includes(name) && !readingTool.test(name);
  return category === 'think' ? organisingTool.test(name) : category !== 'read';
}

/** Whether the run that wrote a line did more than read and answer. In doubt it did not. */
export function runDidWork(services: Services, runId: string): boolean {
  const check = () => {
    const trigger = services.runs.get(runId)?.trigger;
    return (trigger !== undefined && trigger !== 'message' && trigger !== 'review') || callsDidWork(services, runId);
  };
  return guarded(services.log, 'run work unknown for the loop guard', check, { runId }) ?? false;
}

/** Whether one of the run's tool calls was real work. */
export function callsDidWork(services: Services, runId: string): boolean {
  const items = services.runs.items(runId, { kinds: ['tool_call', 'tool_result'], brief: true });
  const failed = failedCalls(items);
  return items.some(({ kind, name, data }) => {
    if (kind !== 'tool_call' || !name || data.subconscious) return false;
    const category = data.category ?? services.tools.get(name)?.category;
    const ok = !failed.has(asText(data.callId));
    return countsAsWork({ name, native: data.own === true, category, ok });
  });
}
