import { expect, onTestFinished, test, vi } from 'vitest';
import { hourMs } from '../../common/time/durations.ts';
import { ManualTimers } from '../../tests/support/manual-timers.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { noteGap } from '../storage/gap-in-records.ts';
import { Scheduler } from '../tasks/schedules/scheduler.ts';
import { stopCopy } from '../work-stop/stop-copy.ts';
import { speakOnceMeant } from './begin-work.ts';
import type { NetworkParts } from './build-network.ts';

test('a copy of a company says nothing before somebody resumes it, and never what the other one has said', async () => {
  const { services, chat, mara } = await testCompany();
  const { clock, kv, db, chats, workStop } = services;
  const timers = new ManualTimers(clock);
  services.scheduler = new Scheduler(services, { timers });
  onTestFinished(() => services.scheduler.stop());
  const chatId = chat([mara]);
  const plan = (title: string, hours: number) =>
    services.scheduler.create({
      ownerId: 'human',
      kind: 'message',
      title,
      conversationId: chatId,
      spec: { at: clock.now() + hours * hourMs },
    });
  plan('Order the cake', 1);
  plan('Order the wine', 3);
  noteGap(db, { from: clock.now() - hourMs, to: clock.now() });
  stopCopy(kv, clock.now());
  workStop.restore();

  const bridges = { start: vi.fn() };
  speakOnceMeant(services, { bridges } as unknown as Pick<NetworkParts, 'bridges'>);
  const said = () => chats.messages(chatId).flatMap(({ kind, body }) => (kind === 'text' ? body : []));
  await timers.pass(2 * hourMs);
  expect([workStop.current(), said(), bridges.start.mock.calls.length]).toMatchObject([
    { stopped: true, copy: true },
    [],
    0,
  ]);
  await workStop.resume();
  await timers.pass(2 * hourMs);
  expect([said(), bridges.start.mock.calls.length]).toEqual([['Order the wine'], 1]);
});
