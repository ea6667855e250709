import { expect, test, vi } from 'vitest';
import { minuteMs } from '../../../common/time/durations.ts';
import { pairPhone, testServer } from '../../../tests/support/test-server.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { know, pc } from './mesh.test-support.ts';

const browser = 'dev_browser1';

test('a browser is there until its last page is closed, and was there until that page last answered', async () => {
  const services = await testServices();
  const { connect } = await testServer(services);
  const token = pairPhone(services, browser);
  const { devices, pcs, clock, bus } = services;
  const told: string[] = [];
  bus.on('device.upserted', ({ id, status }) => id === browser && told.push(status));
  const shown = () => devices.list().find(({ id }) => id === browser);
  // A program that signs in as the browser is no page of it.
  await connect(token);
  expect(shown()).toMatchObject({ status: 'offline' });

  const [one, other] = [await connect(token, { client: 'pwa' }), await connect(token, { client: 'pwa' })];
  await other.call('session.info');
  const openedAt = clock.now();
  one.close();
  await one.closed;
  clock.advance(90 * minuteMs);
  expect(shown()).toMatchObject({ status: 'online', lastSeenAt: clock.now() });
  expect(pcs.store.list({ kinds: ['browser'] })).toMatchObject([{ lastSeenAt: clock.now() }]);
  other.close();
  await expect.poll(shown).toMatchObject({ status: 'offline', lastSeenAt: openedAt });
  expect(told).toEqual(['online', 'offline']);
});

test('what was open when the runtime was killed is not there when it starts, and was there when that was last noted', async () => {
  const { devices, pcs, clock } = await testServices();
  const at = clock.now();
  for (const kind of ['browser', 'phone'] as const) {
    pcs.store.upsert({ ...pcs.self()!, id: kind, kind, self: false, n: undefined, status: 'online', lastSeenAt: at });
    pcs.emit(kind);
  }
  pcs.store.noteThere(at + minuteMs);
  clock.advance(60 * minuteMs);
  devices.clients.begin();
  const others = devices.list().filter(({ self }) => !self);
  expect(others).toMatchObject(Array(2).fill({ status: 'offline', lastSeenAt: at + minuteMs }));
});

test('a browser that is open at one PC of the person is there for their others; a colleague’s is told nothing of it', async () => {
  const [home, laptop, anns] = [await pc('Home'), await pc('Laptop'), await pc('Anns')];
  const { id: personId } = home.services.people.save({ name: 'Ann' });
  const ids = [know(home, laptop), know(home, anns, { personId })];
  know(laptop, home);
  know(anns, home, { joinedAs: 'employee' });
  for (const { services } of [home, laptop]) pairPhone(services, browser);
  const toldAnn: unknown[] = [];
  anns.services.devices.register('device.addresses', (told) => toldAnn.push(told));
  const status = ({ services }: typeof home) => services.devices.list().find(({ id }) => id === browser)?.status;
  for (const id of ids) await home.services.devices.connect(id);

  const page = {};
  home.services.devices.clients.came(browser, page);
  await vi.waitFor(() => expect(status(laptop)).toBe('online'));
  home.services.devices.clients.went(browser, page, 0);
  await vi.waitFor(() => expect(status(laptop)).toBe('offline'));
  home.services.devices.updateSelf({ name: 'Study', caps: { os: 'new' } });
  await vi.waitFor(() => expect(JSON.stringify(toldAnn)).toContain('new'));
  expect(toldAnn).not.toContainEqual(expect.objectContaining({ clients: expect.anything() }));
});

test('whoever looks at another PC hears that a browser is gone with the PC where it was open', async () => {
  const [home, laptop] = [await pc('Home'), await pc('Laptop')];
  const id = know(home, laptop);
  know(laptop, home);
  for (const { services } of [home, laptop]) pairPhone(services, browser);
  const told: string[] = [];
  laptop.services.bus.on('device.upserted', (device) => device.id === browser && told.push(device.status));
  await home.services.devices.connect(id);
  home.services.devices.clients.came(browser, {});
  await vi.waitFor(() => expect(told).toEqual(['online']));
  home.services.devices.close();
  await vi.waitFor(() => expect(told).toEqual(['online', 'offline']));
});
