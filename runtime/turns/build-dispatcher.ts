import { originChatId } from '../../common/origin.ts';
import type { MemoryGate } from '../server/memory/memory-gate.ts';
import type { Services } from '../server/services.ts';
import { AgentActivity } from './agent-activity.ts';
import { chooseRoute } from './choose-route.ts';
import { Dispatcher } from './dispatcher.ts';

const activityGapMs = 250;

export function buildDispatcher(s: Services, memoryGate: MemoryGate): Dispatcher {
  new AgentActivity(s.bus, activityGapMs, (taskId) => {
    const task = s.tasks.get(taskId);
    return [task?.parentId ?? taskId, originChatId(task?.origin) ?? []].flat();
  });
  return new Dispatcher(s, { memoryGate, chooseRoute });
}
