import { expect, test, vi } from 'vitest';
import { type TestPc, twoPcs } from '../two-pcs.test-support.ts';

const profileOf = ({ settings }: TestPc) => settings.get().profile;

test('two PCs that change different settings of one section keep both, and what belongs to one PC stays there', async () => {
  const { home, laptop, meet } = await twoPcs((home, laptop) => {
    home.settings.update({ profile: { name: 'Sam', language: 'de' }, preferences: { sidebarWidth: 300 } });
    laptop.settings.update({
      profile: { name: 'Somebody', company: 'Acme' },
      security: { mode: 'secure' },
      pwa: { bind: 'lan' },
    });
  });
  expect(await meet()).toEqual([]);
  expect(profileOf(laptop)).toMatchObject({ name: 'Sam', language: 'de', company: 'Acme' });
  expect(profileOf(home)).toEqual(profileOf(laptop));

  home.clock.advance(3_600_000);
  home.settings.update({ profile: { company: 'Acme Ltd' }, providers: { one: { url: 'https://one.example.com/v1' } } });
  laptop.settings.update({
    profile: { name: 'Sam B.', notes: 'Be brief' },
    providers: { two: { url: 'https://two.example.com/v1', models: ['m'] } },
  });
  expect(await meet()).toEqual([]);
  for (const pc of [home, laptop]) {
    expect(profileOf(pc)).toMatchObject({ name: 'Sam B.', company: 'Acme Ltd', notes: 'Be brief' });
    expect(Object.keys(pc.settings.get().providers ?? {}).sort()).toEqual(['one', 'two']);
  }
  laptop.settings.update({ providers: { one: null }, profile: { notes: null } });
  await meet();
  expect(Object.keys(home.settings.get().providers ?? {})).toEqual(['two']);
  expect(profileOf(home).notes).toBeUndefined();
  const { security, pwa, preferences } = home.settings.get();
  expect([security, pwa.bind, preferences.sidebarWidth]).toEqual([undefined, 'localhost', 300]);
});

test('what the person changes right after a PC has joined stays, and takes the place of what the other PC began with', async () => {
  const { home, laptop, meet } = await twoPcs(undefined, {}, (_, laptop) =>
    laptop.settings.update({ routing: { costMode: 'economy' } }),
  );
  await meet();
  for (const { settings } of [home, laptop]) expect(settings.get().routing.costMode).toBe('economy');
});

test('words that agents learn on two PCs at the same time are all kept', async () => {
  const { home, laptop, meet } = await twoPcs(({ settings }) =>
    settings.update({ voice: { vocabulary: ['Acme', 'Mara'] } }),
  );
  await meet();
  home.settings.update({ voice: { vocabulary: ['Acme', 'Mara', 'Zurich'] } });
  laptop.settings.update({ voice: { vocabulary: ['Mara', 'Kim'] } });
  await meet();
  for (const { settings } of [home, laptop])
    expect(settings.get().voice.vocabulary.toSorted()).toEqual(['Kim', 'Mara', 'Zurich']);
});

test('an agent that switches paid use on in Trust AI mode does not do so for a PC in Secure mode', async () => {
  const { home, laptop, meet } = await twoPcs((_, laptop) => laptop.settings.update({ security: { mode: 'secure' } }));
  await meet();
  const notify = vi.spyOn(laptop.notifications, 'notify');
  home.settings.update({ routing: { allowPaidFallback: true, costMode: 'best' }, security: { money: 'yes' } });
  await meet();
  expect(laptop.settings.get().routing).toMatchObject({ allowPaidFallback: false, costMode: 'best' });
  expect(laptop.settings.get().security).toEqual({ mode: 'secure' });

  laptop.settings.update({ routing: { costMode: 'economy' } });
  await meet();
  expect(home.settings.get().routing).toMatchObject({ allowPaidFallback: true, costMode: 'economy' });
  const told = {
    title: 'A setting stays as it is on this PC',
    body: expect.stringMatching(/Paid use: .* quota left[”"]\./),
  };
  expect(notify.mock.calls).toEqual([['this PC', expect.objectContaining(told)]]);
  laptop.settings.update({ security: { mode: 'trust' } });
  expect(laptop.settings.get().routing.allowPaidFallback).toBe(true);
});

test('what this version of the app does not know is kept for the others', async () => {
  const { home, laptop, give, lacking } = await twoPcs();
  const [{ v = '', at = 0 } = {}] = await lacking(home, laptop);
  const unit = (id: string, value: unknown) => ({
    k: 'settings',
    id,
    v: v.replace(/\d+$/, '900'),
    at: at + 1,
    s: { value },
  });
  const units = [
    unit('rooms', { floor: 2 }),
    unit('profile', { name: 'Sam', mood: 'calm' }),
    unit('pwa', { bind: 'lan' }),
    unit('security.mode', 'trust'),
    unit('day', { workStart: '25:00' }),
  ];
  expect(await give(home, laptop, units)).toEqual([]);
  expect(profileOf(laptop).name).toBe('Sam');
  expect(laptop.settings.get().day.workStart).toBe('08:00');
  const kind = laptop.sync.records.kind('settings');
  expect(await kind?.read('rooms')).toEqual({ value: { floor: 2 } });
  expect(await kind?.read('profile')).toMatchObject({ value: { name: 'Sam', mood: 'calm' } });
  for (const key of ['pwa', 'security.mode']) expect(await kind?.read(key)).toBeUndefined();
});

test('settings that no version of the app would send spoil none of those beside them, and are not held without end', async () => {
  const { home, laptop, give, lacking } = await twoPcs();
  const [{ v = '', at = 0 } = {}] = await lacking(home, laptop);
  const value = { name: 'Sam', 'name\nx': true, 'constructor\nx': true, company: 'x'.repeat(300_000), mood: 'calm' };
  const unit = { k: 'settings', id: 'profile', v: v.replace(/\d+$/, '900'), at: at + 1, s: { value } };
  expect(await give(home, laptop, [unit])).toEqual([]);
  expect(profileOf(laptop)).toMatchObject({ name: 'Sam', company: '' });
  const sent = await laptop.sync.records.kind('settings')?.read('profile');
  expect(sent).toMatchObject({ value: { name: 'Sam', mood: 'calm' } });
  expect(JSON.stringify(sent).length).toBeLessThan(1000);
});

test.each([
  ['home', 'OpenAI'],
  ['home', 'Mine'],
  ['laptop', 'OpenAI'],
  ['laptop', 'Mine'],
])(
  'two PCs that meet with keys of two accounts keep both: set up first %s, labels OpenAI and %s',
  async (first, label) => {
    const keys = { home: 'sk-home-0123456789', laptop: 'sk-laptop-0123456789' };
    const { home, laptop, meet } = await twoPcs(async (home, laptop) => {
      if (first === 'laptop') laptop.db.run('UPDATE devices SET added_at = added_at - 9000 WHERE self');
      await home.accounts.add({ provider: 'openai', label: 'OpenAI', apiKey: keys.home });
      await laptop.accounts.add({ provider: 'openai', label, apiKey: keys.laptop });
    });
    expect(await meet()).toEqual([]);
    for (const pc of [home, laptop]) {
      const accounts = pc.accounts.list().filter(({ provider }) => provider === 'openai');
      const used = await Promise.all(accounts.map((account) => pc.accounts.apiKey(account)));
      expect(used.sort()).toEqual([keys.home, keys.laptop]);
      expect(new Set(accounts.map(({ label }) => label)).size).toBe(2);
    }
  },
);

test('two PCs that meet with the same key have one account', async () => {
  const key = { provider: 'openai', label: 'OpenAI', apiKey: 'sk-same-0123456789' } as const;
  const { home, laptop, meet } = await twoPcs(async (...pcs) => {
    for (const pc of pcs) await pc.accounts.add(key);
  });
  expect(await meet()).toEqual([]);
  for (const { accounts } of [home, laptop]) expect(accounts.list().map(({ id }) => id)).toEqual(['openai']);
});
