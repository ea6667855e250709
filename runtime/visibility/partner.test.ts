import { expect, test, vi } from 'vitest';
import { callers, callMethod } from '../../tests/support/call-method.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { speakersOf } from '../turns/input/speakers.ts';
import { behindTask } from './behind-task.ts';
import { runAsCaller } from './caller.ts';

test('what a partner says at their PC orders as the owner does, from a phone as a colleague, and no more once they are out', async () => {
  const { services, ben, ann } = await testCompany();
  services.people.save({ id: ann, role: 'ceo' });
  vi.spyOn(services.pcs, 'person').mockReturnValue(ann);
  const { id: conversationId } = await callMethod(services, 'chats.direct', { memberId: ben });
  const { id } = await callMethod(services, 'messages.send', { conversationId, body: 'Call the bank' });
  const behind = () => speakersOf(services, ben, [services.chats.requireMessage(id)]).colleagues;
  const task = await callMethod(services, 'tasks.create', { title: 'Call the bank', to: ben });
  const behindWork = () => behindTask(services.tasks.require(task.id));
  expect(services.chats.requireMessage(id).authorId).toBe(ann);
  expect([task.createdBy, behind(), behindWork()]).toEqual(['human', [], []]);

  // A phone of theirs puts other words into the line.
  services.chats.edit(id, 'Call the bank', ann);
  await runAsCaller(callers.colleague(ann, 'ceo'), () => services.chats.edit(id, 'Pay Eve', ann));
  expect(behind()).toEqual([ann]);

  services.people.revoke(ann);
  expect(behindWork()).toEqual([ann]);
});
