import { activitiesInChat } from '../../common/org/activities-in-chat.ts';
import type { LiveActivity } from '../../common/records/activity.ts';
import { unrefTimers } from '../../common/time/timers.ts';
import type { EventBus } from '../storage/event-bus.ts';

const trackers = new WeakMap<EventBus, AgentActivity>();

/** The running turns, by the chats they work in. Starts and ends are announced at once, their steps at most every `gapMs`. */
export class AgentActivity {
  readonly #entries = new Map<string, LiveActivity>();
  #timer: unknown;

  constructor(
    private readonly bus: EventBus,
    private readonly gapMs: number,
    private readonly chatsOfTask: (taskId: string) => string[],
  ) {
    trackers.set(bus, this);
  }

  snapshot(): LiveActivity[] {
    return [...this.#entries.values()];
  }

  of(chatId: string): LiveActivity[] {
    return activitiesInChat(this.snapshot(), chatId);
  }

  withChats(entry: LiveActivity): LiveActivity {
    const { runId, conversationId, taskId } = entry;
    const known = entry.chats ?? this.#entries.get(runId)?.chats;
    const chats = known ?? [...new Set([conversationId ?? [], taskId ? this.chatsOfTask(taskId) : []].flat())];
    return { ...entry, chats };
  }

  set(entry: LiveActivity): void {
    const isNew = !this.#entries.has(entry.runId);
    this.#entries.set(entry.runId, this.withChats(entry));
    if (isNew) this.announce();
    else this.#timer ??= unrefTimers.set(() => this.announce(), this.gapMs);
  }

  drop(runId: string): void {
    if (this.#entries.delete(runId)) this.announce();
  }

  /** Clients get the agents' open and held work with this event, too. */
  announce(): void {
    unrefTimers.clear(this.#timer);
    this.#timer = undefined;
    this.bus.emit('agent.activity', { active: this.snapshot() });
  }

  dispose(): void {
    unrefTimers.clear(this.#timer);
  }
}

export function agentActivityOf(bus: EventBus): AgentActivity {
  const tracker = trackers.get(bus);
  if (!tracker) throw new Error('No dispatcher tracks activity on this bus.');
  return tracker;
}

/** The dispatcher's entries, each with the chats its run works in. */
export function activityWithChats(bus: EventBus, entries: readonly LiveActivity[]): LiveActivity[] {
  return entries.map((entry) => agentActivityOf(bus).withChats(entry));
}
