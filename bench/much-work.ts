import type { ScheduleSpec } from '../common/schedules/schedule-spec.ts';
import { hourMs, minuteMs } from '../common/time/durations.ts';
import type { Services } from '../runtime/services.ts';
import { sampleTask } from '../tests/support/sample-task.ts';

const tz = 'Europe/Berlin';

/** 20 agents, 10,000 open tasks ("task_0" and on, every fifth the person's) and 2,000 reminders. */
export function fillWithWork({ db, clock, agents, tasks, scheduler }: Services): void {
  const specs: ScheduleSpec[] = [
    { at: clock.now() + hourMs },
    { everyMs: 5 * hourMs },
    { times: ['09:00', '18:00'], days: [1, 2, 3, 4, 5], tz },
    { cron: '15 7 * * *', tz },
  ];
  const agentIds = Array.from({ length: 20 }, (_, n) => agents.create({ name: `Agent ${n}`, createdBy: 'human' }).id);
  db.tx(() => {
    for (let n = 0; n < 10_000; n++) {
      const assigneeId = n % 5 === 0 ? undefined : agentIds[n % 20];
      const at = clock.now() + n * minuteMs;
      tasks.repo.insert(sampleTask(`task_${n}`, { title: `Invoice ${n} for shop${n % 97}`, assigneeId, at }));
    }
    for (let n = 0; n < 2000; n++) {
      const reminder = { title: 'Look', spec: specs[n % 4]!, taskId: `task_${n}` };
      scheduler.create({ ...reminder, kind: 'reminder', ownerId: agentIds[n % 20]! });
    }
  });
}
