import { expect, test } from 'vitest';
import type { Device, DeviceView } from '../../common/records/device.ts';
import { dayMs } from '../../common/time/durations.ts';
import { testDevice } from '../../tests/support/numbered-pc.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { deviceStatusLines, syncFinding } from './status-lines.ts';

test('the status file says how each other device stands', async () => {
  const views = new Map<string, Partial<DeviceView>>();
  const { services, ben } = await testCompany();
  const { pcs, clock, agents } = services;
  const since = clock.now();
  const add = (name: string, fields: Partial<Device>, view?: Partial<DeviceView>) => {
    pcs.store.upsert(testDevice(name, { lastSeenAt: since, pairedAt: since, ...fields }));
    pcs.emit(name);
    if (view) views.set(name, view);
  };
  add('Laptop', {}, { status: 'online', link: { rttMs: 12, at: since } });
  add('Far', {}, { status: 'online', link: { rttMs: 400, slow: true, at: since } });
  add('Off\n- ok', { caps: { appPhones: ['Lent'] } }, { status: 'offline' });
  add('Old', {}, { status: 'offline', outdated: { version: '1.0.0 <b>' } });
  add('Desk', { caps: { appPhones: ['Hers'], adbPhones: ['SER1'] } }, { status: 'online' });
  add('Colleague', { joinedAs: 'colleague' }, { status: 'online' });
  add('Mine', { kind: 'phone' }, { status: 'online' });
  add('Hers', { kind: 'phone' });
  add('Lent', { kind: 'phone' });
  add('Web', { kind: 'phone', publicKey: undefined });
  add('Gone', {});
  add('Long gone', {});
  const revoke = (name: string, at: number) => {
    pcs.store.patch(name, { status: 'revoked', revokedAt: at });
    pcs.emit(name);
  };
  revoke('Gone', since - 6 * dayMs);
  revoke('Long gone', since - 8 * dayMs);
  agents.update(ben, { deviceId: 'Laptop' });
  services.numbers.setCommOnly(pcs.store.get('Laptop')?.n ?? 0, true);

  const devices = {
    list: () => pcs.store.list().map((device) => ({ ...device, ...views.get(device.id) })),
    isOnline: (id: string) => views.get(id)?.status === 'online',
    linkedSince: () => since,
  } as unknown as typeof services.devices;
  const linesNow = () => deviceStatusLines({ ...services, devices }).map(({ word, reason }) => `${word}: ${reason}`);
  const lines = linesNow();
  expect(lines).toEqual([
    'ok: 2 Laptop: linked since 03-02 09:00 UTC (12 ms)',
    'fallback: 3 Far: linked since 03-02 09:00 UTC, slow link (400 ms) – calls take longer',
    'waits: 4 Off - ok: waiting since 03-02 09:00 UTC – work for it waits until it is back',
    expect.stringMatching(/^needs you: 5 Old: outdated since .* – runs Tamsel 1\.0\.0b, below the version floor/),
    'ok: 6 Desk: linked since 03-02 09:00 UTC',
    'ok: 7 Mine (phone): linked',
    'ok: 8 Hers (phone): linked through Desk',
    'waits: 9 Lent (phone): waiting since 03-02 09:00 UTC – it links again when it is on',
    'ok: 11 Gone: removed since 02-24 09:00 UTC',
    expect.stringMatching(/^needs you: 2 Laptop is communication only, yet 3 Ben runs there/),
  ]);
  services.settings.update({ devices: { peer: 'tailscale' } });
  const closed = 'needs you: no device links straight to this PC – devices.peer lets them in over Tailscale alone';
  expect(linesNow()).toEqual([...lines, expect.stringContaining(closed)]);
});

test('the status file says which devices lack changes', () => {
  const [desk, laptop] = [
    { n: 1, name: 'Desk', behind: 0 },
    { n: 2, name: 'Laptop', behind: 0, linkedAt: 0 },
  ];
  expect(syncFinding([])).toBeUndefined();
  expect(syncFinding([desk, laptop])).toMatchObject({
    word: 'ok',
    reason: 'every device holds every change (1 Desk, 2 Laptop)',
  });
  expect(
    syncFinding([
      { ...desk, behind: 3 },
      { ...laptop, behind: 1 },
    ]),
  ).toMatchObject({
    word: 'waits',
    reason:
      '1 Desk: up to 3 changes behind, never linked up yet, 2 Laptop: up to 1 changes behind, last complete link-up 01-01 00:00 UTC – it catches up by itself at its next link-up',
  });
});
