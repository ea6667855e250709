import { isClosedStatus } from '../../common/tasks/task-state.ts';
import type { Services } from '../services.ts';
import type { ToolCaller } from '../tools/tool-context.ts';
import { wordsOfTurn } from '../turns/input/words-of.ts';
import { isLiveAgentId } from '../visibility/member-ids.ts';

type Turn = Pick<ToolCaller, 'runId' | 'conversationId' | 'taskId'> & { agentId: string };

const note =
  'The person has pressed Resume: I may use the screen, mouse and keyboard of this PC again. I look at the screen, and go on with what their Stop has cut off, if they still want it.';

/** Those that the person's Stop has kept from the screen. They said that they wait for Resume, and nothing else tells them of it. */
export class HaltedTurns {
  readonly #turns = new Map<string, Turn>();

  constructor(private readonly services: Pick<Services, 'wakes' | 'runs' | 'tasks' | 'agents'>) {}

  add({ agent: { id: agentId }, runId, conversationId, taskId, fromPc }: ToolCaller): void {
    // Nothing here can wake an agent of another PC.
    if (!fromPc) this.#turns.set(`${agentId} ${taskId ?? conversationId}`, { agentId, runId, conversationId, taskId });
  }

  goOn(): void {
    const { services } = this;
    const turns = [...this.#turns.values()];
    this.#turns.clear();
    for (const { agentId, runId, conversationId, taskId } of turns) {
      const task = taskId ? services.tasks.repo.get(taskId) : undefined;
      if (!isLiveAgentId(services, agentId) || (task && isClosedStatus(task.status))) continue;
      const wokenBy = wordsOfTurn(services, runId);
      const coalesceKey = `computer-resume:${taskId ?? conversationId}`;
      services.wakes.wake({ agentId, reason: 'retry', conversationId, taskId, note, coalesceKey, wokenBy });
    }
  }
}
