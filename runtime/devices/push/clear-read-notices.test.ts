import { expect, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { clearReadNotices } from './clear-read-notices.ts';

test('a question that was answered at the PC leaves the phone, and news of the end of a task stays', async () => {
  const push = { ownTargets: async () => [], relayTargets: () => [], push: vi.fn(async () => 1) };
  const services = await testServices({ pwa: { push: push as never } });
  services.settings.update({ notifications: { pushFor: ['done'] } });
  clearReadNotices(services);
  const ask = () => services.tasks.create({ title: 'Which colour?', createdBy: humanId, assigneeKind: 'human' }).id;
  const [asked, done] = [ask(), ask()];
  const tell = (kind: 'todo' | 'done', taskId: string) =>
    services.notifications.notify({ person: humanId }, { kind, title: kind, body: '', taskId });
  tell('todo', asked);
  tell('todo', done);
  tell('done', done);
  for (const id of [asked, done]) services.tasks.finish(id, { status: 'done', summary: 'Blue' }, humanId);
  await expect.poll(() => push.push.mock.calls).toEqual([[[], expect.objectContaining({ clear: `todo:${asked}` })]]);
});

test('what was told of a chat leaves the phone when the person reads there, and not because nothing was unread', async () => {
  const push = { ownTargets: async () => [], relayTargets: () => [], push: vi.fn(async () => 1) };
  const { services, chat, say, mara } = await testCompany({ pwa: { push: push as never } });
  clearReadNotices(services);
  const [quiet, read] = [chat([mara]), chat([mara])];
  const { seq } = say(read, 'It did not work', { authorId: mara });
  for (const conversationId of [quiet, read]) {
    const notice = { kind: 'blocker', title: 'Should Mara go on?', body: '', conversationId } as const;
    services.notifications.notify({ person: humanId }, notice);
    services.chats.emitConversation(conversationId);
  }
  services.chats.markRead(read, humanId, seq);
  await expect.poll(() => push.push.mock.calls).toEqual([[[], expect.objectContaining({ conversationId: read })]]);
});
