import { readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { hourMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { readReceiver } from '../../outside/receiver.ts';
import { feedbackRuntime } from '../feedback.test-support.ts';
import { FeedbackOutbox } from './feedback-outbox.ts';
import { sendAgentReport } from './send-agent-report.ts';

const report = { kind: 'bug', text: 'The list is empty.' } as const;

async function outboxRuntime() {
  const runtime = await feedbackRuntime();
  const { services } = runtime;
  const timers = new ManualTimers(services.clock);
  const outbox = new FeedbackOutbox(services, timers);
  Object.assign(services.feedback, { outbox });
  const waiting = () => outbox.waiting().map(({ id }) => id);
  return { ...runtime, timers, outbox, waiting, send: () => sendAgentReport(services, report) };
}

test('a report says what went wrong, without secrets, and opens only for the team', async () => {
  const { services, opened, send, waiting, store } = await outboxRuntime();
  await services.secrets.save({ id: 'bank', label: 'Bank', kind: 'password', value: 'correct horse' });
  const text = 'Sign-in with correct horse as ada@example.org failed in /home/ada/notes.';
  const { id } = await sendAgentReport(services, { kind: 'bug', text, company: 'first', task: 'tasks/a.md' });
  await send();
  expect((await opened())[0]).toEqual({
    v: 1,
    id,
    createdAt: services.clock.now(),
    kind: 'bug',
    text: 'Sign-in with secret://bank as [email] failed in /home/[user]/notes.',
    appVersion: '1.0.0',
    os: expect.stringMatching(/^\w+ \S+ \w+$/),
    fromAgent: true,
    company: 'first',
    task: 'tasks/a.md',
  });
  expect(JSON.stringify([...store.documents])).not.toContain('failed');
  expect(waiting()).toEqual([]);
  const sent = store.documents.size;
  vi.spyOn(services.secrets, 'redact').mockImplementation(() => {
    throw new Error('The secrets cannot be read.');
  });
  await expect(send()).rejects.toThrow('The secrets cannot be read.');
  expect(store.documents.size).toBe(sent);
});

test('without a connection a report waits, also across a restart, is tried ever less often, and arrives once', async () => {
  const { services, store, timers, outbox, send, waiting, opened } = await outboxRuntime();
  store.close();
  const { id } = await send();
  expect(await send()).toMatchObject({ queued: true });
  outbox.stop();

  const next = new FeedbackOutbox(services, timers);
  next.start();
  const delays: number[] = [];
  for (let tries = 0; tries < 6; tries++) {
    const [{ leftMs = 0 } = {}] = timers.pending;
    delays.push(leftMs / secondMs);
    await timers.pass(leftMs);
    await next.flush();
  }
  expect(delays).toEqual([5, 10, 20, 40, 60, 60]);
  await store.listen();
  await timers.pass(minuteMs);
  await next.flush();
  expect(waiting()).toEqual([]);
  expect((await opened()).map((report) => report.id)).toContain(id);
  expect(store.documents.size).toBe(2);
});

test('a report that the store already has counts as delivered, and an older store gets it without an expiry', async () => {
  const { services, store, outbox } = await outboxRuntime();
  store.takesExpiry = false;
  const receiver = readReceiver(services)!;
  const sendTwin = () => outbox.send(receiver, 'same', Buffer.from('sealed'));
  expect([await sendTwin(), await sendTwin()]).toEqual(['sent', 'sent']);
  expect(store.requests.map(({ status }) => status)).toEqual([403, 200, 403, 409]);
});

test('a refusal is final and leaves nothing behind', async () => {
  const { store, send, waiting } = await outboxRuntime();
  store.broken = 404;
  await expect(send()).rejects.toMatchObject({
    message: 'The feedback mailbox refused this report.',
    details: { reason: 'refused', status: 404 },
  });
  expect(waiting()).toEqual([]);
});

test('twenty reports wait at most, none longer than 30 days, and none once the person has closed the way', async () => {
  const { services, store, outbox, send, waiting } = await outboxRuntime();
  store.broken = 503;
  const first = await send();
  for (let count = 0; count < 20; count++) {
    services.clock.advance(1);
    await send();
  }
  expect(waiting()).toHaveLength(20);
  expect(waiting()).not.toContain(first.id);

  services.clock.advance(720 * hourMs - 4);
  const asked = store.requests.length;
  store.broken = undefined;
  await outbox.flush();
  expect([store.requests.length - asked, store.documents.size, waiting()]).toEqual([5, 5, []]);

  store.broken = 503;
  await send();
  const folder = join(services.paths.data, 'feedback-outbox');
  writeFileSync(join(folder, 'later_x.bin'), 'x');
  services.settings.update({ security: { mode: 'secure' } });
  store.broken = undefined;
  await outbox.flush();
  expect([store.documents.size, readdirSync(folder)]).toEqual([5, ['later_x.bin']]);
});

test('a report that comes while others are being sent goes with them', async () => {
  const { services, store, outbox, send, waiting } = await outboxRuntime();
  store.broken = 503;
  await send();
  store.broken = undefined;
  const late = join(services.paths.data, 'feedback-outbox', `${services.clock.now() + 1}_late.bin`);
  store.now = () => {
    if (store.documents.size === 0) writeFileSync(late, 'sealed');
    return services.clock.now();
  };
  await outbox.flush();
  expect([...store.documents.keys()]).toContain('feedback/late');
  expect(waiting()).toEqual([]);
});

test('a build without a receiver sends nothing', async () => {
  const { receiverFile, store, send } = await outboxRuntime();
  rmSync(receiverFile);
  await expect(send()).rejects.toThrow('Sending feedback is not set up in this version.');
  expect(store.requests).toEqual([]);
});
