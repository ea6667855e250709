import { expect, test, vi } from 'vitest';
import type { LiveActivity } from '../../../common/records/activity.ts';
import type { Run } from '../../../common/records/run.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { liveMirrors } from '../../sync/live-work-mirror.ts';

const inChat: LiveActivity[] = [
  {
    agentId: 'ida',
    runId: 'part',
    startedAt: 0,
    split: { id: 's', groupId: 'g', idx: 1, of: 1, title: 'Part', parentRunId: 'r' },
  },
  { agentId: 'ida', runId: 'live', startedAt: 0 },
  { agentId: 'tom', runId: 'remote', startedAt: 0, deviceId: 'office' },
  { agentId: 'ben', runId: 'deaf', startedAt: 0, deviceId: 'attic' },
];

vi.mock(import('../../turns/agent-activity.ts'), async (original) => ({
  ...(await original()),
  agentActivityOf: () => ({ of: () => inChat, drop() {} }) as never,
}));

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
  const services = await testServices({
    runs: { get: (runId) => (runId === 'over' ? ({ status: 'done' } as Run) : undefined) },
    turns: { activity: () => inChat.filter(({ deviceId }) => !deviceId), cancelRun: stop },
  });
  liveMirrors.set(services, {
    deviceOf: (runId) => inChat.find((entry) => entry.runId === runId)?.deviceId,
    cancelOn: async (deviceId, runId) => deviceId === 'office' && stop(runId),
  });
  const answer = await callMethod(services, 'runs.cancel', params).catch((error: Error) => error.message);
  expect([answer, stopped]).toEqual([refusal ?? { ok: true }, expected]);
});
