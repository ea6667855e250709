import type { Run } from '../../../../common/records/run.ts';
import type { Task } from '../../../../common/records/task.ts';
import { agentOwnerOf } from '../../../../common/tasks/task-state.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';

interface AgentTime {
  ms: number;
  runs: number;
  /** A list of runs did not reach back far enough. */
  partial: boolean;
}

const maxRuns = 200;
const cache = new Map<string, { at: number; value: Promise<AgentTime> }>();

/** The agents' run time on a task and its parts. An answer is used again for a minute. */
export function useTaskAgentTime(task: Task, parts: readonly Task[], since: number): AgentTime | undefined {
  const tasks = [task, ...parts];
  const agentIds = [...new Set(tasks.flatMap((one) => agentOwnerOf(one) ?? []))].sort();
  const key = [task.id, since, agentIds, tasks.length].join('|');

  async function read(): Promise<AgentTime> {
    const lists = await Promise.all(
      agentIds.map((id) => rpc.call('agents.runs', { id, limit: maxRuns }).catch(() => [])),
    );
    return sumTaskRuns(
      lists,
      tasks.map(({ id }) => id),
      since,
      Date.now(),
    );
  }

  return useLoad(async () => {
    if (agentIds.length === 0 || !canCall('agents.runs')) return undefined;
    if (Date.now() - (cache.get(key)?.at ?? 0) >= minuteMs) cache.set(key, { at: Date.now(), value: read() });
    return cache.get(key)?.value;
  }, [key]).data;
}

function sumTaskRuns(lists: readonly Run[][], taskIds: readonly string[], since: number, now: number): AgentTime {
  const runs = lists.flat().filter(({ taskId = '', startedAt = 0 }) => taskIds.includes(taskId) && startedAt >= since);
  return {
    ms: runs.reduce((sum, { startedAt = now, endedAt = now }) => sum + Math.max(0, endedAt - startedAt), 0),
    runs: runs.length,
    partial: lists.some((list) => list.length >= maxRuns && list.every(({ startedAt = 0 }) => startedAt > since)),
  };
}
