import { hash } from 'node:crypto';
import { dropUndefined } from '../../common/columns.ts';
import { OstrelError, throwBadRequest, throwNotFound } from '../../common/errors.ts';
import { humanId, isHumanId, isPersonId, newId } from '../../common/ids.ts';
import {
  type CalendarEntry,
  doneWithinMs,
  type EntryKind,
  entryKinds,
  localSource,
  type TimeSpan,
} from '../../common/records/calendar-entry.ts';
import type { AgentRunTime, CalendarList } from '../../common/records/calendar-list.ts';
import type { Task } from '../../common/records/task.ts';
import { fireTimes } from '../../common/schedules/next-fire.ts';
import { runsLeft } from '../../common/schedules/schedule-spec.ts';
import { firstChars, firstLine } from '../../common/text/cut-text.ts';
import { dayMs, hourMs } from '../../common/time/durations.ts';
import { guarded } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';
import { personZone } from '../storage/person-zone.ts';
import { quickTask } from '../tasks/quick-add/quick-task.ts';
import { ScheduleStore } from '../tasks/schedules/schedule-store.ts';
import { type CalendarChange, CalendarChanges } from './calendar-changes.ts';
import { busySpans, isFixed } from './store/busy.ts';
import { CalendarRepo, compareIds } from './store/calendar-repo.ts';
import { todoEntry, todoMinutes, todoOwner } from './store/todo-entry.ts';

const maxOfOneSchedule = 50;
const maxRuns = 200;

interface NewEntry {
  /** Its first line is the title. */
  text: string;
  startAt: number;
  endAt?: number;
  /** "auto" makes a to-do. */
  kind?: EntryKind | 'auto';
  clientId?: string;
}

const maxTitle = 120;

/** The company's one calendar: appointments, and the to-dos with a time, which live among the tasks. */
export class CalendarService {
  readonly repo: CalendarRepo;
  readonly #announcer: CalendarChanges;
  readonly #shown: ShownTodos;

  constructor(private readonly services: Services) {
    this.repo = new CalendarRepo(services.db, {
      zone: () => personZone(services),
      person: () => services.pcs.person(),
    });
    this.#announcer = new CalendarChanges(services);
    this.#shown = new ShownTodos(services, this.repo, this.#announcer);
  }

  stop(): void {
    this.#shown.stop();
  }

  /** With an agent, that agent's to-dos and runs only. */
  list(ownerId: string, from: number, to: number, agentId?: string): CalendarList {
    const { repo, services } = this;
    const appointments = agentId ? [] : repo.appointments(ownerId, from, to);
    const todos = repo.todosInRange(agentId ?? ownerId, from, to);
    const isOwners = ownerId === humanId && services.pcs.person() === humanId;
    if (isOwners && !agentId) todos.push(...repo.todosInRange(null, from, to));
    return {
      events: [...appointments, ...todos.map(({ row }) => row)].sort(
        (a, b) => a.startAt - b.startAt || compareIds(a, b),
      ),
      tasks: todos.map(({ task }) => task),
      agentRuns: ownerId === humanId ? agentRunsIn(services, from, to, agentId) : [],
      tz: personZone(services),
      staleSources: repo.staleSources(ownerId, services.clock.now() - dayMs),
    };
  }

  /** The time that is taken. What is done takes none. */
  busy(ownerId: string, from: number, to: number): TimeSpan[] {
    return busySpans(this.#planned(ownerId, from, to));
  }

  /** The part of it that agents don't plan over. */
  fixed(ownerId: string, from: number, to: number): TimeSpan[] {
    return busySpans(this.#planned(ownerId, from, to).filter(isFixed));
  }

  /** What of it is not the entry itself. */
  fixedBeside(id: string, ownerId: string, from: number, to: number): TimeSpan[] {
    return busySpans(this.#planned(ownerId, from, to).filter((entry) => entry.id !== id && isFixed(entry)));
  }

  async add(entry: NewEntry, by: string): Promise<{ event: CalendarEntry; task?: Task }> {
    const text = entry.text.trim();
    const title = firstChars(firstLine(text).trim(), maxTitle);
    if (!title) throwBadRequest('Type what goes into the calendar.');
    const { kind = 'auto' } = entry;
    if (kind === 'auto' || kind === 'todo') return this.#addTodo(entry, text, by);
    // An agent gets free time only, as the person's calendars have it now.
    if (setterOf(by) === 'agent') await this.services.calendarSources.freshen();
    return { event: this.#addAppointment({ ...entry, kind }, title, text, by) };
  }

  move(id: string, startAt: number, endAt: number, expectedRev: number, by: string): CalendarEntry {
    if (endAt <= startAt) throwBadRequest('An entry ends after it starts.');
    const entry = this.#changeable(id);
    if (entry.rev !== expectedRev) refuseChanged({ id, rev: entry.rev });
    if (entry.kind === 'todo') {
      if (entry.state === 'done') throwBadRequest('A done to-do stays at the time it was done.');
      const zone = personZone(this.services);
      const patch = { at: startAt, minutes: todoMinutes({ startAt, endAt }, zone) ?? null };
      return this.#todo(this.services.tasks.update(id, patch, by, expectedRev)) ?? entry;
    }
    const updatedAt = this.services.clock.now();
    const moved = { ...entry, startAt, endAt, setBy: setterOf(by), rev: entry.rev + 1, updatedAt };
    if (!this.repo.save(moved, expectedRev)) refuseChanged({ id });
    this.#announcer.changed(moved);
    return moved;
  }

  /** A to-do stays, and only loses its time. */
  remove(id: string, by: string): void {
    if (this.#changeable(id).kind === 'todo') this.services.tasks.update(id, { at: null }, by);
    else this.drop(id);
  }

  /** An appointment that was removed, here or on another PC. */
  drop(id: string): void {
    const entry = this.repo.get(id);
    if (entry && this.repo.delete(id)) this.#announcer.removed({ id, ownerId: entry.ownerId });
  }

  /** An appointment that was made or changed on another PC. */
  announce(id: string): void {
    const entry = this.repo.get(id);
    if (entry) this.#announcer.changed(entry);
  }

  /** Hears of the company's own entries, not of those of connected calendars. Gives the function that ends it. */
  onLocalChange(listener: (change: CalendarChange) => void): () => void {
    return this.#announcer.listen(listener);
  }

  #addAppointment(
    { kind, startAt, endAt = startAt + hourMs, clientId }: NewEntry & { kind: Exclude<EntryKind, 'todo'> },
    title: string,
    text: string,
    by: string,
  ) {
    // Made of the client id, so that an appointment sent again after a crash is the stored one.
    const id = clientId ? `cev_${hash('sha256', `${by}:${clientId}`).slice(0, 16)}` : newId('cev');
    const made = this.repo.get(id);
    if (made) return made;

    const now = this.services.clock.now();
    const ownerId = isPersonId(by) ? by : humanId;
    const setBy = setterOf(by);
    if (setBy === 'agent') this.#refuseFixed(ownerId, { startAt, endAt });
    const entry: CalendarEntry = dropUndefined({
      id,
      ownerId,
      kind,
      title,
      notes: text.includes('\n') ? text : undefined,
      startAt,
      endAt,
      tz: personZone(this.services),
      sourceId: localSource,
      setBy,
      state: 'planned',
      createdBy: by,
      rev: 0,
      createdAt: now,
      updatedAt: now,
    });
    this.repo.insert(entry);
    this.#announcer.changed(entry);
    return entry;
  }

  #addTodo({ startAt, endAt, clientId }: NewEntry, text: string, by: string): { event: CalendarEntry; task: Task } {
    if (!isHumanId(by)) throwBadRequest('An agent gives the person a to-do with a time through its task tools.');
    const zone = personZone(this.services);
    const minutes = endAt === undefined ? undefined : todoMinutes({ startAt, endAt }, zone);
    const { task } = quickTask(this.services, { text, at: startAt, minutes, clientId }, by);
    const event = this.#todo(task);
    if (!event) throw new OstrelError('internal', 'The to-do was not made.');
    return { event, task };
  }

  #todo(task: Task): CalendarEntry | undefined {
    return todoEntry(task, personZone(this.services), this.services.pcs.person());
  }

  #refuseFixed(ownerId: string, span: TimeSpan): void {
    const taken = this.#planned(ownerId, span.startAt, span.endAt).find(isFixed);
    if (!taken) return;
    const { id: eventId, startAt, endAt, kind } = taken;
    throw new OstrelError('conflict', `That time is taken by ${entryKinds[kind].taken}.`, {
      details: { eventId, startAt, endAt },
    });
  }

  #planned(ownerId: string, from: number, to: number): CalendarEntry[] {
    return this.repo.inRange(ownerId, from, to).filter(({ state }) => state !== 'done');
  }

  #changeable(id: string): CalendarEntry {
    const entry = this.repo.get(id) ?? throwNotFound('Calendar entry', { id });
    if (entry.readOnly) {
      throwBadRequest(
        this.services.calendarSources.whyNot(entry.sourceId) === undefined
          ? 'This entry is in a connected calendar. Change it there; an agent does so with its tool calendar.meeting.'
          : 'This entry comes from a connected calendar that is read-only. Change it there.',
      );
    }
    return entry;
  }
}

function setterOf(by: string): 'person' | 'agent' {
  return isHumanId(by) ? 'person' : 'agent';
}

function refuseChanged(details: { id: string; rev?: number }): never {
  throw new OstrelError('conflict', 'This entry changed meanwhile. Reload and try again.', { details });
}

/** When schedules bring agents, or the one given, to work in the window. */
function agentRunsIn({ db, agents }: Services, from: number, to: number, agentId?: string): AgentRunTime[] {
  const agentIds = new Set(agentId ? [agentId] : agents.list().map(({ id }) => id));
  return new ScheduleStore(db)
    .list({ active: true })
    .filter(({ ownerId }) => agentIds.has(ownerId))
    .flatMap(({ id, ownerId, title, spec, createdAt, runs }) => {
      const most = Math.min(maxOfOneSchedule, runsLeft(spec, runs));
      // No run lies before its schedule was made.
      const times = fireTimes(spec, Math.max(from, createdAt) - 1, to - 1, most);
      return times.map((at) => ({ scheduleId: id, agentId: ownerId, title, at }));
    })
    .sort((a, b) => a.at - b.at || (a.scheduleId < b.scheduleId ? -1 : 1))
    .slice(0, maxRuns);
}

/** Turns the changes of tasks into those of the calendar. It remembers what is shown, to tell when that leaves. */
class ShownTodos {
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
        const owner = todoOwner(task, this.services.pcs.person());
        if (owner) this.#owners.set(task.id, owner);
      }
    });
  }

  #follow(task: Task): void {
    const entry = todoEntry(task, personZone(this.services), this.services.pcs.person());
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
