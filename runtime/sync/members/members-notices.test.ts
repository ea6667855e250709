import { expect, test, vi } from 'vitest';
import { ownInChat } from '../../../common/chats/own-in-chat.ts';
import { humanId } from '../../../common/ids.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { holdSettingsOf, settingsOf } from '../kinds/settings/settings-kind.ts';
import { CompanyOfMembers, type PlayedPc } from './company-of-members.test-support.ts';
import { tellOwnNotices } from './members-notices.ts';

test('what a member chooses at their own PC holds for their phones too, at each PC of the company, and for nobody else', async () => {
  const { company, home, office, anns, ann, bob } = await CompanyOfMembers.start();
  for (const { services } of company.pcs) tellOwnNotices(services);
  await company.meet();
  const conversationId = home.services.chats.create({
    title: 'Launch',
    agentIds: [],
    people: [ann, bob],
    createdBy: humanId,
  }).id;
  await company.settle();
  const phonesHear = () =>
    [home, office].map(({ services: { bus, notifications } }) => {
      const heard: string[] = [];
      const stop = bus.on('person.notice', ({ personId, kind, notOnPhones, silent }) => {
        if (!notOnPhones) heard.push(`${personId === ann ? 'Ann' : 'Bob'} ${kind}${silent ? ', silent' : ''}`);
      });
      for (const person of [ann, bob])
        for (const kind of ['reply', 'important'] as const)
          notifications.notify({ person }, { kind, title: 'Hello', body: '', conversationId });
      stop();
      return heard.join('; ');
    });
  const choose = async (...[method, params]: ['settings.update' | 'chats.update', object]) => {
    await callMethod(anns.services, method, params);
    await company.settle();
    const [atHome, atOffice] = phonesHear();
    expect(atOffice).toBe(atHome);
    return atHome;
  };

  const allDay = { from: '00:00', to: '23:59' };
  const bobs = 'Bob reply; Bob important';
  expect(phonesHear()[0]).toBe(`Ann reply; Ann important; ${bobs}`);
  vi.spyOn(anns.services.devices, 'call').mockRejectedValueOnce(new Error('The company’s PC is busy.'));
  await choose('settings.update', { notifications: { quietHours: allDay } });
  expect(await choose('settings.update', { preferences: { theme: 'dark' } })).toBe(`Ann important; ${bobs}`);
  expect(await choose('settings.update', { notifications: { quietHours: null, sound: false } })).toBe(
    `Ann reply, silent; Ann important, silent; ${bobs}`,
  );
  expect(await choose('chats.update', { id: conversationId, settings: { notifications: 'off' } })).toBe(bobs);
  expect(home.services.chats.get(conversationId)?.settings.notifications).toBeUndefined();

  // Without a PC, there is no place left where they could change it.
  home.services.devices.revoke(anns.id);
  expect(phonesHear()[0]).toBe(`Ann reply; Ann important; ${bobs}`);
});

test('what a member chose last counts, not which of their PCs came back last', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  const second = await company.join(home, 'second', ann);
  for (const { services } of company.pcs) tellOwnNotices(services);
  const chat = { title: 'Launch', agentIds: [], people: [ann], createdBy: humanId };
  const { id } = home.services.chats.create(chat);
  await company.meet();
  const quietHours = { from: '22:00', to: '07:00' };
  const chosen = async ({ services }: PlayedPc, hours: typeof quietHours | null, notifications: 'off' | null) => {
    await callMethod(services, 'settings.update', { notifications: { quietHours: hours } });
    await callMethod(services, 'chats.update', { id, settings: { notifications } });
    await company.settle();
    for (const pc of [anns, second]) {
      pc.cut(home);
      await company.meet();
    }
    const settings = home.services.chats.get(id)?.settings ?? {};
    return [settingsOf(home.services, ann).notifications.quietHours, ownInChat(settings, ann).notifications];
  };
  expect(await chosen(anns, quietHours, 'off')).toEqual([quietHours, 'off']);
  expect(await chosen(second, { ...quietHours, from: '20:00' }, 'off')).toEqual([
    { ...quietHours, from: '20:00' },
    'off',
  ]);
  expect(await chosen(anns, null, null)).toEqual([undefined, undefined]);
});

test('what each of many members has chosen is known at each PC of the company', async () => {
  const { company, home, office } = await CompanyOfMembers.start();
  await company.meet();
  const people = Array.from({ length: 60 }, (_, n) => home.services.people.save({ name: `No. ${n}` }).id);
  for (const id of people)
    for (const section of ['notifications', 'calls'] as const)
      holdSettingsOf(home.services, section, id, { sound: false });
  await company.settle();
  expect(people.filter((id) => settingsOf(office.services, id).notifications.sound)).toEqual([]);
});
