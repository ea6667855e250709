import type { EventBus } from '../../storage/event-bus.ts';

interface Active {
  agentId: string;
  conversationId?: string;
  taskId?: string;
}

type Place = 'conversationId' | 'taskId';

/** Which agents work in which chat and on which task right now. */
export class ChatActivity {
  readonly dispose: () => void;
  #active: readonly Active[] = [];

  constructor(bus: EventBus, onChange: (changed: { chats: string[]; tasks: string[] }) => void) {
    this.dispose = bus.on('agent.activity', ({ active }) => {
      const before = this.#active;
      this.#active = active;
      onChange({
        chats: activityChangeKeys(before, active, 'conversationId'),
        tasks: activityChangeKeys(before, active, 'taskId'),
      });
    });
  }

  working(chatId: string): string[] {
    return agentsAt(this.#active, 'conversationId', chatId);
  }

  running(taskId: string, agentId?: string): boolean {
    return agentsAt(this.#active, 'taskId', taskId).some((id) => id === (agentId ?? id));
  }
}

function agentsAt(active: readonly Active[], place: Place, id: string): string[] {
  return [...new Set(active.filter((entry) => entry[place] === id).map(({ agentId }) => agentId))].sort();
}

function activityChangeKeys(before: readonly Active[], after: readonly Active[], place: Place): string[] {
  const ids = new Set([...before, ...after].flatMap((entry) => entry[place] ?? []));
  return [...ids].filter((id) => agentsAt(before, place, id).join() !== agentsAt(after, place, id).join());
}
