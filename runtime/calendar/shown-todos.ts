import type { Task } from '../../common/records/task.ts';
import { dayMs } from '../../common/time/durations.ts';
import { guarded } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';
import { personZone } from '../storage/person-zone.ts';
import type { CalendarChanges } from './calendar-changes.ts';
import type { CalendarRepo } from './store/calendar-repo.ts';
import { todoEntry, todoOwner } from './store/todo-entry.ts';

export const doneWithinMs = 60 * dayMs;

/** Turns the changes of tasks into those of the calendar. It remembers what is shown, to tell when that leaves. */
export class ShownTodos {
  /** The owner of each to-do in the calendar. */
  readonly #owners = new Map<string, string>();
  readonly #unsubscribes: (() => void)[];

  constructor(
    private readonly services: Services,
    private readonly repo: CalendarRepo,
    private readonly announcer: CalendarChanges,
  ) {
    const { bus } = services;
    this.#load();
    this.#unsubscribes = [
      bus.on('task.upserted', (task) => this.#follow(task)),
      bus.on('task.removed', ({ id }) => this.#leave(id)),
      bus.on('ids.moved', () => this.#load()),
    ];
  }

  stop(): void {
    for (const unsubscribe of this.#unsubscribes) unsubscribe();
  }

  #load(): void {
    const { clock, log } = this.services;
    this.#owners.clear();
    guarded(log, 'calendar: the to-dos with a time were not read', () => {
      for (const task of this.repo.shownTodos(clock.now() - doneWithinMs)) {
        const owner = todoOwner(task);
        if (owner) this.#owners.set(task.id, owner);
      }
    });
  }

  #follow(task: Task): void {
    const entry = todoEntry(task, personZone(this.services));
    // Given to somebody else, it leaves one calendar for another.
    if (this.#owners.get(task.id) !== entry?.ownerId) this.#leave(task.id);
    if (entry) {
      this.#owners.set(task.id, entry.ownerId);
      this.announcer.changed(entry);
    }
  }

  #leave(taskId: string): void {
    const ownerId = this.#owners.get(taskId);
    if (ownerId === undefined) return;
    this.#owners.delete(taskId);
    this.announcer.removed({ id: taskId, ownerId, taskId });
  }
}
