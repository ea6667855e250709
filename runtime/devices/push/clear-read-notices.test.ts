import { expect, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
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
