import { isClosedStatus } from '../../common/tasks/task-state.ts';
import type { Services } from '../services.ts';
import type { ToolCaller } from '../tools/tool-context.ts';
import { wordsOfTurn } from '../turns/input/words-of.ts';
import { isLiveAgentId } from '../visibility/member-ids.ts';
import { nobodysWords, storedWords, type WhoseWords } from '../visibility/whose-words.ts';

interface Turn {
  agentId: string;
  conversationId?: string;
  taskId?: string;
  wokenBy: WhoseWords;
}

/** By agent and subject. They were told to wait, so it outlives the runtime, as Stop does. */
const namespace = 'computer-halted';

/** Those that the person's Stop has kept from the screen. They said that they wait for Resume, and nothing else tells them of it. */
export class HaltedTurns {
  constructor(
    private readonly services: Pick<
      Services,
      'wakes' | 'runs' | 'tasks' | 'chats' | 'agents' | 'kv' | 'clock' | 'pcs' | 'db'
    >,
  ) {}

  add({ agent, runId, conversationId, taskId, fromPc, turnThere }: ToolCaller): void {
    const about = fromPc === undefined ? { agentId: agent.id, conversationId, taskId } : turnThere;
    // An agent of another company.
    if (!about) return;
    const turn: Turn = { ...about, wokenBy: wordsOfTurn(this.services, runId) };
    const { kv, clock } = this.services;
    kv.set(namespace, `${turn.agentId} ${turn.taskId ?? turn.conversationId}`, turn, clock.now());
  }

  /** Wakes them, on whichever PC they work now. */
  goOn(): void {
    const { kv, db, wakes, pcs } = this.services;
    db.tx(() => {
      for (const { key, value } of kv.list<Turn>(namespace)) {
        kv.delete(namespace, key);
        if (!value || !isLiveAgentId(this.services, value.agentId) || this.#isOver(value)) continue;
        const { agentId, conversationId, taskId } = value;
        const note = resumedNote(pcs.agentElsewhere(agentId) && pcs.nameOf());
        const coalesceKey = `computer-resume:${taskId ?? conversationId}`;
        const wokenBy = storedWords(value.wokenBy) ?? nobodysWords;
        wakes.wake({ agentId, reason: 'retry', conversationId, taskId, note, coalesceKey, wokenBy });
      }
    });
  }

  /** The task or chat may be gone since, or the agent no longer in it. */
  #isOver({ agentId, conversationId, taskId }: Turn): boolean {
    const { tasks, chats } = this.services;
    if (!taskId) return conversationId !== undefined && !chats.isMember(conversationId, agentId);
    const task = tasks.repo.get(taskId);
    return !task || isClosedStatus(task.status);
  }
}

function resumedNote(pc = 'this PC'): string {
  return `The person has pressed Resume: I may use the screen, mouse and keyboard of ${pc} again. I look at the screen, and go on with what their Stop has cut off, if they still want it.`;
}
