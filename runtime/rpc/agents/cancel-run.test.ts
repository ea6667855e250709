import { expect, test } from 'vitest';
import type { LiveActivity } from '../../../common/records/activity.ts';
import type { Run } from '../../../common/records/run.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { agentActivityOf } from '../../turns/agent-activity.ts';
import type { LeftCommands } from '../../turns/left-commands.ts';

const split = { id: 's', groupId: 'g', idx: 1, of: 1, title: 'Part', parentRunId: 'r' };
const turn = (agentId: string, runId: string, more: Partial<LiveActivity> = {}): LiveActivity => {
  return { agentId, runId, startedAt: 0, chats: ['c'], ...more };
};

test.each<[object, string[], string?]>([
  [{ runId: 'live' }, ['live']],
  [{ runId: 'over' }, []],
  [{ runId: 'over', agentId: 'ida', chatId: 'c' }, ['live']],
  [{ runId: 'remote' }, ['remote']],
  [{ runId: 'unknown', agentId: 'tom', chatId: 'c' }, ['remote']],
  [{ runId: 'unknown', agentId: 'tom' }, [], 'Run not found.'],
  [{ runId: 'deaf' }, [], 'The PC that runs it did not stop it. Stop again in a moment.'],
])('%j stops %j', async (params, expected, refusal) => {
  const stopped: string[] = [];
  const stop = async (runId: string) => stopped.push(runId) > 0;
  const here = [turn('ida', 'part', { split }), turn('ida', 'live')];
  const services = await testServices({
    runs: { get: (runId) => (runId === 'over' ? ({ status: 'done' } as Run) : undefined) },
    turns: { activity: () => here, cancelRun: stop, left: { has: (_: string) => false } as LeftCommands },
    devices: {
      call: async (pc, _, sent) => ({ ok: pc === 'office' && (await stop((sent as { runId: string }).runId)) }),
    },
  });
  const activity = agentActivityOf(services.bus);
  for (const entry of here) activity.set(entry);
  activity.showElsewhere('office', [turn('tom', 'remote', { deviceId: 'office' })]);
  activity.showElsewhere('attic', [turn('ben', 'deaf', { deviceId: 'attic' })]);

  const answer = await callMethod(services, 'runs.cancel', params).catch((error: Error) => error.message);
  expect([answer, stopped]).toEqual([refusal ?? { ok: true }, expected]);
});
