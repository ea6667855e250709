import { expect, test, vi } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import { type TestPc, twoPcs } from '../two-pcs.test-support.ts';
import { holdSettingsOf, settingsOf } from './settings-kind.ts';

const ann = 'per_ann00000';
const sitsAt = ({ pcs }: TestPc, person: string) => vi.spyOn(pcs, 'person').mockReturnValue(person);
const hoursOf = (pc: TestPc, person: string) => {
  const { day, notifications } = settingsOf(pc, person);
  return [day.workStart, day.workEnd, notifications.quietHours?.from];
};

test('what a partner has for themselves changes nothing for the owner, and each PC knows whose is whose', async () => {
  const { home, laptop, meet } = await twoPcs(
    (home, laptop) => {
      home.settings.update({
        day: { workStart: '07:00' },
        notifications: { quietHours: { from: '21:00', to: '06:00' } },
      });
      laptop.settings.update({ day: { workEnd: '16:00' }, preferences: { theme: 'dark' } });
    },
    {},
    (_, laptop) => sitsAt(laptop, ann),
  );
  expect(await meet()).toEqual([]);
  const both = () => [home, laptop].map((pc) => [hoursOf(pc, humanId), hoursOf(pc, ann)]);
  const [owners, anns] = [
    ['07:00', '20:00', '21:00'],
    ['08:00', '16:00', undefined],
  ];
  expect(both()).toEqual([
    [owners, anns],
    [owners, anns],
  ]);
  expect(home.settings.get().preferences.theme).toBe('system');

  home.clock.advance(3_600_000);
  laptop.clock.advance(3_600_000);
  laptop.settings.update({ day: { workStart: '10:00' }, profile: { company: 'Acme' } });
  home.settings.update({ day: { workStart: '06:00' }, notifications: { quietHours: null } });
  expect(await meet()).toEqual([]);
  for (const pc of [home, laptop]) {
    expect(hoursOf(pc, humanId)).toEqual(['06:00', '20:00', undefined]);
    expect(hoursOf(pc, ann)).toEqual(['10:00', '16:00', undefined]);
    expect(pc.settings.get().profile.company).toBe('Acme');
  }
});

test('a partner who followed the owner until now keeps what that was, and their PC still knows it as the owner’s', async () => {
  const { home, laptop, meet } = await twoPcs(({ settings }) => settings.update({ day: { workStart: '07:00' } }));
  await meet();
  laptop.kv.delete('sync', 'settings divided for');
  sitsAt(laptop, ann);
  // As the app starts.
  const kind = laptop.sync.records.kind('settings');
  await kind?.keys();
  expect(hoursOf(laptop, ann)[0]).toBe('07:00');
  laptop.clock.advance(3_600_000);
  laptop.settings.update({ day: { workStart: '10:00' } });
  const heard = vi.fn();
  home.bus.on('settings.updated', heard);
  expect(await meet()).toEqual([]);
  expect(heard).toHaveBeenCalled();
  for (const pc of [home, laptop]) expect([humanId, ann].map((id) => hoursOf(pc, id)[0])).toEqual(['07:00', '10:00']);

  // She leads another company from now on.
  sitsAt(laptop, 'per_other0000');
  expect(await kind?.read('day')).toEqual({ value: {}, at: {} });
});

test('what only a later version can use of somebody’s settings stays, and takes the others with it nowhere', async () => {
  const { home } = await twoPcs();
  const hold = (value: object) => holdSettingsOf(home, 'day', ann, { ...value });
  hold({ workStart: '10:00', workEnd: '16:00' });
  const [held] = home.kv.list('sync.settings').filter(({ key }) => key === `dayOf.${ann}`);
  const { value, at } = (held!.value as { '': { value: { value: object; at: object } } })[''].value;
  const later = { value: { ...value, workEnd: 'sunset', moons: 3 }, at: { ...at, moons: 1 } };
  home.kv.set('sync.settings', held!.key, { '': { value: later, at: 1 } }, 1);
  expect(hoursOf(home, ann).slice(0, 2)).toEqual(['10:00', '20:00']);

  home.clock.advance(1);
  hold({ workStart: '11:00' });
  expect(await home.sync.records.kind('settings')?.read(held!.key)).toMatchObject({ value: { moons: 3 } });
});

test.each([
  ['what a partner has on a PC that follows the owner still', ann, ann, () => {}, '20:00'],
  ['an edit of the owner’s file meanwhile', humanId, humanId, edit, '22:00'],
  ['of a partner’s edit meanwhile, nothing', humanId, ann, edit, '20:00'],
] as const)('as an app is updated, its other PC gets %s', async (_, atHome, atLaptop, whileClosed, workEnd) => {
  const { home, laptop, meet, reopen } = await twoPcs(undefined, {}, (home) => sitsAt(home, atHome));
  laptop.settings.update({ preferences: { declinedLogins: ['codex'] } });
  await meet();
  for (const { clock } of [home, laptop]) clock.advance(3_600_000);
  await reopen(laptop, () => {
    laptop.kv.delete('sync', 'settings divided for');
    sitsAt(laptop, atLaptop);
    whileClosed(laptop);
  });
  // What the owner changes brings an answer from the partner's PC.
  if (atHome !== atLaptop) home.settings.update({ day: { bufferMin: 5 } });
  expect(await meet()).toEqual([]);
  const { day, preferences } = home.settings.get();
  expect([preferences.declinedLogins, day.workEnd]).toEqual([['codex'], workEnd]);
});

function edit({ settings }: TestPc): void {
  settings.update({ day: { workEnd: '22:00' } });
}
