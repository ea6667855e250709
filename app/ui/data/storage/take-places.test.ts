import { expect, test, vi } from 'vitest';
import { sampleTask } from '../../../../tests/support/sample-task.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { RpcError } from '../../foundation/link/rpc-error.ts';
import { replaceTasks } from '../tasks/task-store.ts';
import { hasPlaceEnded } from './take-places.ts';

const answers: Record<string, unknown> = {
  'tasks.get 1.1.5': { status: 'open' },
  'tasks.get 1.1.6': { status: 'done' },
  'tasks.get 1.1.7': new RpcError({ code: 'not_found', message: 'Gone' }),
  'tasks.get 1.1.8': new RpcError({ code: 'unavailable', message: 'No link' }),
  'chats.get 1.2.1': new RpcError({ code: 'not_found', message: 'Gone' }),
  'blocks.state msg_a': { state: null },
  'blocks.state msg_b': { state: { answered: true } },
};

test.each([
  ['task_1.1.5', false],
  ['task_1.1.6', true],
  ['task_1.1.7', true],
  ['task_1.1.8', false],
  ['compose:1.2.1', true],
  ['b_msg_a_0', false],
  ['b_msg_b_1', true],
  ['app-record:b_msg_c_0', false],
  ['app-record:b_msg_d_0', true],
])('a recording for %s may go: %s', async (place, ended) => {
  replaceTasks([sampleTask('ask', { assigneeKind: 'human', messageId: 'msg_c' })]);
  vi.spyOn(rpc, 'call').mockImplementation(async (method, params) => {
    const { id, messageId } = params as { id?: string; messageId?: string };
    const answer = answers[`${method} ${id ?? messageId}`];
    if (answer instanceof Error) throw answer;
    return answer as never;
  });
  expect(await hasPlaceEnded(place)).toBe(ended);
});
