import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import { ensureTaskRoom } from '../task-rooms/task-room.ts';

test('whoever gave a task hears once that it is done, and of what is said later', async () => {
  const { services, next, ben, heard } = await testTurns();
  const { id } = services.tasks.create({ title: 'Count the stock', assigneeId: ben, createdBy: humanId });
  ensureTaskRoom(services, id);
  const notices = heard('notify');
  const turn = await next();
  await turn.callTool('tasks.update', { id, status: 'done', result: 'There are 12 boxes.' }, 'call_1');
  await turn.end('There are 12 boxes, all sealed.');
  expect(notices.map(({ title }) => title)).toEqual(['Done: Count the stock']);
  services.chats.postAgentMessage(id, ben, undefined, { body: 'One was open after all.' });
  await settled();
  expect(notices.map(({ title }) => title)).toEqual(['Done: Count the stock', 'Ben · Count the stock']);
});
