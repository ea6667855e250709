import { activitiesInChat } from '../../common/org/activities-in-chat.ts';
import type { LiveActivity } from '../../common/records/activity.ts';
import { unrefTimers } from '../../common/time/timers.ts';
import type { Services } from '../services.ts';
import type { EventBus } from '../storage/event-bus.ts';

const trackers = new WeakMap<EventBus, AgentActivity>();

/** The running turns, by the chats they work in, with those of the person's other PCs. Starts and ends are announced at once, their steps at most every `gapMs`. */
export class AgentActivity {
  readonly #entries = new Map<string, LiveActivity>();
  readonly #elsewhere = new Map<string, readonly LiveActivity[]>();
  readonly #companys = new Map<string, readonly LiveActivity[]>();
  #timer: unknown;

  constructor(
    private readonly bus: EventBus,
    private readonly gapMs: number,
    private readonly chatsOfTask: (taskId: string) => string[],
  ) {
    trackers.set(bus, this);
  }

  /** On this PC. */
  snapshot(): LiveActivity[] {
    return [...this.#entries.values()];
  }

  /** What turns that are over have left running here. */
  background(): LiveActivity[] {
    return this.snapshot().filter(({ background }) => background);
  }

  /** On the person's other PCs; each entry names its PC. */
  elsewhere(): LiveActivity[] {
    return [...this.#elsewhere.values()].flat();
  }

  /** On a member's PC: of the company that they work for. Each of its PCs tells of them all. */
  companys(): LiveActivity[] {
    const known = new Map([...this.#companys.values()].flat().map((entry) => [entry.runId, entry]));
    return [...known.values()];
  }

  showCompanys(pc: string, entries: readonly LiveActivity[]): void {
    if (entries.length > 0)
      this.#companys.set(
        pc,
        entries.map((entry) => ({ ...entry, ofCompany: true })),
      );
    else this.#companys.delete(pc);
    this.announce();
  }

  showElsewhere(pc: string, entries: readonly LiveActivity[]): void {
    if (entries.length > 0) this.#elsewhere.set(pc, entries);
    else this.#elsewhere.delete(pc);
    this.announce();
  }

  of(chatId: string): LiveActivity[] {
    return activitiesInChat([...this.snapshot(), ...this.elsewhere()], chatId);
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
    let isKnown = this.#entries.delete(runId);
    for (const [pc, entries] of this.#elsewhere) {
      const left = entries.filter((entry) => entry.runId !== runId);
      isKnown ||= left.length < entries.length;
      this.#elsewhere.set(pc, left);
    }
    if (isKnown) this.announce();
  }

  /** Clients get the agents' open and held work with this event, too. */
  announce(): void {
    unrefTimers.clear(this.#timer);
    this.#timer = undefined;
    this.bus.emit('agent.activity', { active: [...this.snapshot(), ...this.elsewhere(), ...this.companys()] });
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

/** The agents at work here or on the person's other PCs. */
export function workingAgents({ bus, turns }: Pick<Services, 'bus' | 'turns'>): Set<string> {
  const elsewhere = agentActivityOf(bus).elsewhere();
  return new Set(
    [...turns.activity(), ...elsewhere.filter(({ background }) => !background)].map(({ agentId }) => agentId),
  );
}

/** All work that the person's pages show. */
export function workEverywhere({ bus, turns }: Pick<Services, 'bus' | 'turns'>): LiveActivity[] {
  const activity = agentActivityOf(bus);
  return activityWithChats(bus, [
    ...turns.activity(),
    ...activity.background(),
    ...activity.elsewhere(),
    ...activity.companys(),
  ]);
}
