import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { dayMs, hourMs, secondMs } from '../../../common/time/durations.ts';
import { askingCompany, colour } from '../../../tests/support/asking-company.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { DesktopBadge } from './desktop-badge.ts';

test('the badge counts unread chats and open questions, each matter once, and says what rings next', async () => {
  const { services, chat, chatId, ask, say, ben, ida, theo } = await askingCompany();
  const timers = new ManualTimers(services.clock);
  const stop = new DesktopBadge(services, timers).start();
  const shown = async () => {
    await timers.pass(secondMs);
    return services.host.requests.splice(0).map(([name, badge]) => [name, badge]);
  };
  expect(await shown()).toEqual([]);

  ask([colour]);
  say(chat([ida]), 'The flyers are printed.', { authorId: ida, deliver: false });
  const muted = chat([theo]);
  services.chats.update(muted, { settings: { notifications: 'off' } }, humanId);
  say(muted, 'Nothing new.', { authorId: theo, deliver: false });
  expect(await shown()).toEqual([['setBadge', { count: 2 }]]);

  services.chats.markRead(chatId, humanId, services.chats.get(chatId)!.lastSeq);
  expect(await shown()).toEqual([]);
  const asked = services.tasks.todos()[0]!.id;
  services.tasks.update(asked, { at: services.clock.now() + dayMs }, humanId);
  expect(await shown()).toMatchObject([['setBadge', { count: 1 }]]);
  // Its day has come.
  await timers.pass(dayMs - hourMs);
  expect(await shown()).toMatchObject([['setBadge', { count: 2 }]]);
  services.tasks.update(asked, { at: null }, humanId);
  expect(await shown()).toEqual([['setBadge', { count: 2 }]]);
  services.tasks.answer({ taskId: asked, answer: { choice: 'b' }, by: humanId });
  expect(await shown()).toEqual([['setBadge', { count: 1 }]]);
  const { id } = services.tasks.create({ title: 'Call Bo', assigneeKind: 'human', createdBy: ben });
  expect(await shown()).toEqual([]);

  services.tasks.update(id, { at: services.clock.now() + hourMs }, humanId);
  expect(await shown()).toEqual([['setBadge', { count: 1, atQuit: '“Call Bo” still rings 09:00' }]]);
  services.settings.update({ devices: { wakeHelper: false } });
  expect(await shown()).toEqual([['setBadge', { count: 1, atQuit: '“Call Bo” won’t ring 09:00' }]]);
  stop();
});
