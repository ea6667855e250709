import { onTestFinished } from 'vitest';
import type { NewSchedule } from '../../runtime/tasks/schedules/schedule-edits.ts';
import { Scheduler, type SchedulerOptions } from '../../runtime/tasks/schedules/scheduler.ts';
import type { Wake } from '../../runtime/tasks/wakes/wake.ts';
import { ManualTimers } from './manual-timers.ts';
import { testServices } from './test-services.ts';

/** A company of one agent and its chat, with a started scheduler on manual timers. Due wakes land in `woken`. */
export async function testScheduler(options: Partial<SchedulerOptions> = {}, startAt?: number) {
  const services = await testServices();
  const { clock, wakes, agents, chats } = services;
  clock.time = startAt ?? clock.time;
  const agentId = agents.create({ name: 'Ada', createdBy: 'human' }).id;
  const chatId = chats.create({ title: 'Plans', agentIds: [agentId], createdBy: 'human' }).id;

  const timers = new ManualTimers(clock);
  const scheduler = new Scheduler(services, { timers, ...options });
  services.scheduler = scheduler;
  const woken: Wake[] = [];
  scheduler.onDueWakes((agentIds) => {
    const claimed = agentIds.flatMap((id) => wakes.claim(id));
    wakes.done(claimed.map(({ id }) => id));
    woken.push(...claimed);
  });
  scheduler.start();
  onTestFinished(() => scheduler.stop());

  const remind = (spec: NewSchedule['spec'], more: Partial<NewSchedule> = {}) =>
    scheduler.create({ ownerId: agentId, kind: 'reminder', title: 'Look', spec, ...more });
  const post = (spec: NewSchedule['spec'], more: Partial<NewSchedule> = {}) =>
    remind(spec, { ownerId: 'human', kind: 'message', title: 'Hello', conversationId: chatId, ...more });
  const posted = () => chats.messages(chatId).filter(({ meta }) => meta.via === 'schedule');
  return { ...services, services, timers, agentId, chatId, woken, remind, post, posted };
}
