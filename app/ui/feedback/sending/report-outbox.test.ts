import { expect, onTestFinished, test, vi } from 'vitest';
import { reportLifeMs } from '../../../../common/feedback/feedback-report.ts';
import { useFakeTimers } from '../../../../tests/support/fake-timers.ts';
import type { QueuedReport } from '../report/queued-report.ts';
import { ReportOutbox } from './report-outbox.ts';
import { FeedbackSendError } from './send-sealed-report.ts';

const report = (clientId: string, at = Date.now()): QueuedReport => ({
  clientId,
  at,
  text: 'x',
  where: {},
  client: '',
});

test('a held report goes by itself at growing intervals, and a refused one is kept for the form', async () => {
  useFakeTimers({ now: reportLifeMs + 1 });
  vi.stubGlobal('addEventListener', () => {});
  onTestFinished(() => void vi.unstubAllGlobals());
  const answers = [false, false, false, undefined, true];
  const tried: string[] = [];
  const outbox = new ReportOutbox(async ({ clientId }) => {
    tried.push(`${clientId} at ${(Date.now() - reportLifeMs - 1) / 1000}`);
    const refused = answers.shift();
    if (refused !== undefined) throw new FeedbackSendError('No.', refused);
  }, null);
  const told: unknown[] = [];
  await outbox.put(report('old', 0));
  await outbox.start(({ kind }, { clientId }) => told.push(`${clientId} ${kind}`));

  const [first, second] = [report('first'), report('second', Date.now() + 1)];
  await outbox.put(first);
  expect(await outbox.deliver(first)).toEqual({ kind: 'held' });
  await outbox.put(second);
  await vi.runAllTimersAsync();
  expect(tried).toEqual(['first at 0', 'first at 0', 'first at 5', 'first at 15', 'second at 15']);
  expect(told).toEqual(['first sent', 'second refused']);
  expect([await outbox.pending(), await outbox.oldestRefused()]).toEqual([[], second]);
});
