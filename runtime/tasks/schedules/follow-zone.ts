import { setFields } from '../../../common/columns.ts';
import { intoZone, sameClockTime } from '../../../common/schedules/into-zone.ts';
import { firstFire } from '../../../common/schedules/next-fire.ts';
import { isOnceSpec } from '../../../common/schedules/schedule-spec.ts';
import { nextTodoRepeat, todoRepeatSpec } from '../../../common/schedules/todo-repeat.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { isRepeating } from '../asks/repeating-todo.ts';
import { ScheduleStore } from './schedule-store.ts';
import { publishSchedule } from './shown-schedule.ts';

const followed = ['schedules', 'zone'] as const;
const mostTodos = 1000;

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
      if (typeof from === 'string') moveRoutines(services, from, to);
      kv.set(...followed, to, clock.now());
    });
    services.scheduler.arm();
  };
  const follow = () => guarded(log, 'routines do not follow the time zone', look);
  follow();
  return bus.on('settings.updated', follow);
}

function moveRoutines(services: Services, from: string, to: string): void {
  const { db, clock, agents, tasks } = services;
  const now = clock.now();
  const store = new ScheduleStore(db);
  for (const schedule of store.list()) {
    const spec = intoZone(schedule.spec, from, to);
    if (spec === schedule.spec || agents.get(schedule.ownerId)?.ofCompany) continue;
    // What is due already is still owed, and one without a time runs on another PC, or no more.
    const { nextAt: planned = 0 } = schedule;
    const nextAt = planned > now && !isOnceSpec(spec) ? firstFire(spec, now) : schedule.nextAt;
    const active = schedule.active && (planned === 0 || nextAt !== undefined);
    const moved = { ...schedule, spec, nextAt, active };
    store.save(moved);
    publishSchedule(services, store, moved);
  }
  for (const todo of tasks.repo.todos(mostTodos).filter(isRepeating)) {
    const rule = todoRepeatSpec(todo.widget, todo.at, from);
    if (todo.at === undefined || rule?.tz !== from) continue;
    const repeat = intoZone(rule, from, to);
    const same = sameClockTime(todo.at, from, to);
    // It must not ring for a time that the move has skipped.
    const at = todo.at > now && same <= now ? nextTodoRepeat(repeat, now, now) : same;
    const widget = { ...todo.widget, at: new Date(at).toISOString(), repeat };
    tasks.emit(tasks.mutate(todo.id, (draft) => setFields(draft, { at, widget })));
  }
}
