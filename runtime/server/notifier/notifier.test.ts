import { expect, test, vi } from 'vitest';
import type { RuntimeEvents } from '../../../common/events.ts';
import { humanId } from '../../../common/ids.ts';
import type { NoticeKind } from '../../../common/notice-kinds.ts';
import type { Notice } from '../../../common/notices.ts';
import type { ChatNotifications, ChatSettings, Conversation } from '../../../common/records/conversation.ts';
import type { SettingsPatch } from '../../../common/settings/settings.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { callers } from '../../../tests/support/call-method.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { runAsCaller } from '../../visibility/caller.ts';
import { Notifier } from './notifier.ts';

type Preferences = SettingsPatch['notifications'];

/** It is 10:00 for the person. */
async function notifier(chat: ChatSettings = {}, notifications: Preferences = {}) {
  const relayNotice = vi.fn();
  const services = await testServices({
    chats: { get: () => ({ settings: chat }) as Conversation },
    devices: { relayNotice },
  });
  services.settings.update({
    profile: { timezone: 'Europe/Berlin' },
    notifications: { pushFor: ['done'], ...notifications },
  });
  const announced: RuntimeEvents['notify'][] = [];
  services.bus.on('notify', (notice) => announced.push(notice));
  const notify = (notice: Partial<Notice>) =>
    services.notifications.notify(
      { person: humanId },
      { kind: 'todo', title: 'Title', body: 'Body', conversationId: 'chat', ...notice },
    );
  return { services, notify, announced, relayNotice };
}

test.each<[NoticeKind, ChatNotifications | undefined, Preferences, string]>([
  ['info', 'all', {}, ''],
  ['todo', 'off', { enabled: false, quietHours: { from: '09:00', to: '11:00' } }, 'toast push'],
  ['blocker', 'off', {}, ''],
  ['important', 'mentions', { enabled: false }, 'toast push'],
  ['reply', undefined, {}, ''],
  ['reply', 'default', { pushFor: ['reply'] }, 'push'],
  ['reply', 'all', {}, 'toast push'],
  ['done', 'mentions', {}, ''],
  ['done', 'all', { enabled: false }, 'toast'],
  ['done', undefined, { quietHours: { from: '22:00', to: '10:01' } }, 'toast'],
  ['done', undefined, { quietHours: { from: '22:00', to: '10:00' } }, 'toast push'],
  ['done', undefined, { quietHours: { from: '10:00', to: '10:00' } }, 'toast push'],
])('%s in a chat set to %s with %j: %s', async (kind, notifications, preferences, expected) => {
  const { services, notify, announced } = await notifier({ notifications }, preferences);
  notify({ kind });
  expect([announced[0]!.toast && 'toast', services.host.notices[0] && 'push'].filter(Boolean).join(' ')).toBe(expected);
});

test('a repeat within three seconds is announced but not pushed, unless it is tagged', async () => {
  const { services, notify, announced } = await notifier();
  for (const notice of [{}, {}, { taskId: 'task' }, { tag: 'ring' }, { tag: 'ring' }]) notify(notice);
  services.clock.advance(3000);
  notify({});
  expect(announced).toHaveLength(6);
  expect(services.host.notices.map(({ tag }) => tag)).toEqual(['chat', 'task', 'ring', 'ring', 'chat']);
  expect(services.host.notices[1]).toMatchObject({ conversationId: 'chat', taskId: 'task' });
});

test('one colleague rings a few times within minutes, then once for all the rest', async () => {
  const { services } = await notifier();
  const timers = new ManualTimers(services.clock);
  const notifications = new Notifier(services, timers);
  const ann = services.people.save({ name: 'Ann' }).id;
  const ring = (n: number) =>
    notifications.notify({ person: humanId }, { kind: 'important', title: `${n}`, body: 'Look!', tag: `${n}` });
  const rung = () => services.host.notices.splice(0).map(({ title }) => title);
  for (let n = 0; n < 100; n++) await runAsCaller(callers.colleague(ann), () => ring(n));
  ring(100);
  expect(rung()).toEqual(['0', '1', '2', '3', '4', '100']);
  await timers.pass(10 * minuteMs);
  expect(rung()).toEqual(['95 more from Ann']);
  for (let n = 0; n < 6; n++) await runAsCaller(callers.colleague(ann), () => ring(n));
  await timers.pass(10 * minuteMs);
  expect(rung()).toEqual(['0', '1', '2', '3', '4', '5']);
});

test('"this PC" is another for a phone, but what a chat says stays as it was said', async () => {
  const { services, notify, relayNotice } = await notifier();
  const title = 'A file stays on this PC';
  services.notifications.notify('this PC', { kind: 'important', title, body: '' });
  notify({ title });
  expect(services.host.notices.map((shown) => shown.title)).toEqual([title, title]);
  expect(relayNotice.mock.calls.map(([sent]) => sent.title)).toEqual([
    `A file stays on your PC “${services.pcs.self()?.name}”`,
    title,
  ]);
});

test('a partner who has sound turned off hears none elsewhere either', async () => {
  const { services } = await notifier({}, { sound: false });
  const told: unknown[] = [];
  services.bus.on('person.notice', ({ personId, silent }) => told.push([personId, silent]));
  const [member, partner] = [{ name: 'Ann' }, { name: 'Lea', role: 'ceo' as const }].map(
    (person) => services.people.save(person).id,
  );
  vi.spyOn(services.pcs, 'of').mockImplementation((id) => (id === partner ? [services.pcs.self()!] : []));
  for (const person of [member!, partner!])
    services.notifications.notify({ person }, { kind: 'todo', title: 'Sign', body: '' });
  expect(told).toEqual([
    [member, undefined],
    [partner, true],
  ]);
});

test('failing receivers keep the notice from nobody else', async () => {
  const { services, notify, relayNotice } = await notifier({ sound: false });
  const channel = vi.fn();
  vi.spyOn(services.host, 'notify').mockRejectedValue(new Error('no screen'));
  services.notifications.addChannel(() => JSON.parse('{'));
  services.notifications.addChannel(channel);

  notify({ title: 'x'.repeat(200) });

  const sent = expect.objectContaining({ id: expect.any(String), title: `${'x'.repeat(119)}…`, silent: true });
  expect([channel.mock.calls, relayNotice.mock.calls]).toEqual([[[sent]], [[sent]]]);
  await expect
    .poll(() => services.log.problems().sort())
    .toEqual(['notification channel failed', 'notification failed']);
});

test('a reply that nobody has read yet reaches other devices at the latest as the app ends', async () => {
  const { services, notify, relayNotice } = await notifier({}, { pushFor: ['reply'] });
  notify({ kind: 'reply' });
  expect(relayNotice).not.toHaveBeenCalled();
  services.notifications.stop();
  expect(relayNotice).toHaveBeenCalledOnce();
});
