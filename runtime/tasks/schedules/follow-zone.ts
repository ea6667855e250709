import { humanId } from '../../../common/ids.ts';
import type { Timing } from '../../../common/methods/task-fields.ts';
import type { Task } from '../../../common/records/task.ts';
import { firstFire, nextFire, nextTodoRepeat } from '../../../common/schedules/next-fire.ts';
import { intoZone, sameClockTime } from '../../../common/schedules/schedule-fields.ts';
import { isOnceSpec, type ScheduleSpec } from '../../../common/schedules/schedule-spec.ts';
import { todoRepeatSpec } from '../../../common/tasks/todo-repeat.ts';
import { isDayOnly } from '../../../common/time/day-start.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { isOfCompany } from '../../sync/members/companys-part.ts';
import { isRepeating, moveTodo } from '../asks/repeating-todo.ts';
import { timedWork } from '../store/watched-work.ts';
import { otherDayMs } from './clock-watch.ts';
import { ScheduleStore } from './schedule-store.ts';
import { publishSchedule } from './shown-schedule.ts';

const followed = ['schedules', 'zone'] as const;

/**
 * Routines go by the clocks of the person's zone, whoever changes that and wherever: each PC moves what it has, and finds
 * what came moved from another one done.
 */
export function followZone(services: Services): () => void {
  const { kv, db, clock, bus, log } = services;
  const look = () => {
    const [from, to] = [kv.get(...followed), personZone(services)];
    if (from === to) return;
    db.tx(() => {
      if (typeof from === 'string') {
        moveRoutines(services, from, to);
        moveTasks(services, from, to);
      }
      kv.set(...followed, to, clock.now());
    });
    services.scheduler.arm();
  };
  const follow = () => guarded(log, 'routines do not follow the time zone', look);
  follow();
  return bus.on('settings.updated', follow);
}

function moveRoutines(services: Services, from: string, to: string): void {
  const { db, clock, agents } = services;
  const now = clock.now();
  const store = new ScheduleStore(db);
  for (const schedule of store.list()) {
    const spec = intoZone(schedule.spec, from, to);
    if (spec === schedule.spec || agents.get(schedule.ownerId)?.ofCompany) continue;
    // What is due already is still owed, and one without a time runs on another PC, or no more.
    const { nextAt: planned = 0 } = schedule;
    const had = sameClockTime(schedule.lastAt ?? 0, from, to);
    const nextAt = planned > now && !isOnceSpec(spec) ? nextNotHad(spec, now, had) : schedule.nextAt;
    const active = schedule.active && (planned === 0 || nextAt !== undefined);
    const moved = { ...schedule, spec, nextAt, active };
    store.save(moved);
    publishSchedule(services, store, moved);
  }
}

/** `had`: when it last came, by the same clock time. What comes once a day or less does not come twice on a day that is longer. */
function nextNotHad(spec: ScheduleSpec, now: number, had: number): number | undefined {
  const next = firstFire(spec, now);
  if (next === undefined || next > had) return next;
  const second = nextFire(spec, next);
  return second === undefined || second - next > otherDayMs ? nextFire(spec, had) : next;
}

/** A to-do that comes again keeps its time of day, and one for a day its day: it is stored as that day's midnight. */
function moveTasks(services: Services, from: string, to: string): void {
  const { clock, db, tasks } = services;
  const now = clock.now();
  for (const task of timedWork(db).flatMap((id) => tasks.repo.get(id) ?? [])) {
    const { id, at, minutes, widget, ledger } = task;
    const rule = isRepeating(task) ? todoRepeatSpec(widget, at, from) : undefined;
    const isByTheClock = rule ? rule.tz === from : isDayOnly({ at, minutes } satisfies Timing, from);
    if (at === undefined || !isByTheClock || isColleagues(task) || isOfCompany(services, id)) continue;
    const repeat = rule && intoZone(rule, from, to);
    const same = sameClockTime(at, from, to);
    // It must not ring for a time that the move has skipped.
    const next = repeat && at > now && same <= now ? nextTodoRepeat(repeat, now, now) : same;
    const edit = (draft: Task) => {
      moveTodo(draft, next, repeat);
      if ((ledger.ringedAt ?? 0) >= at) draft.ledger.ringedAt = next;
    };
    tasks.emit(tasks.mutate(id, edit));
  }
}

function isColleagues({ assigneeKind, assigneeId = humanId }: Task): boolean {
  return assigneeKind === 'human' && assigneeId !== humanId;
}
