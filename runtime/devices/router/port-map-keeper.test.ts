import { expect, test } from 'vitest';
import { deferred } from '../../../common/deferred.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { PortMapKeeper } from './port-map-keeper.ts';
import type { Mapping } from './port-mapper.ts';

/** A router that maps as long as it is up, and what it was asked, with the seconds since the start. */
function keeperOf() {
  const clock = new ManualClock();
  const start = clock.now();
  const timers = new ManualTimers(clock);
  const did: string[] = [];
  const router = { isUp: true, lease: 3600, answered: Promise.resolve(true) };
  const say = (what: string) => void did.push(`${(clock.now() - start) / 1000} ${what}`);
  const map = async (port: number): Promise<Mapping | undefined> => {
    say(`map ${port}`);
    const { isUp, lease } = router;
    await router.answered;
    if (!isUp) return undefined;
    return { url: `http://45.9.0.2:${port}`, via: 'upnp', lease, remove: async () => say(`remove ${port}`) };
  };
  const keeper = new PortMapKeeper({ map }, (url) => say(`url ${url}`), timers);
  const next = () => did.splice(0);
  return { keeper, timers, router, next };
}

test('a mapping is renewed, comes back after it was lost, and goes with the port', async () => {
  const { keeper, timers, router, next } = keeperOf();
  keeper.start(1);
  await timers.pass(1_800_000);
  expect(next()).toEqual(['0 map 1', '0 url http://45.9.0.2:1', '1800 map 1']);
  router.isUp = false;
  await timers.pass(2_000_000);
  expect(next()).toEqual(['3600 map 1', '3600 url undefined', '3660 map 1', '3780 map 1']);
  Object.assign(router, { isUp: true, lease: 100 });
  await timers.pass(300_000);
  expect(next()).toEqual(['4020 map 1', '4020 url http://45.9.0.2:1', '4080 map 1']);
  await keeper.stop();
  await timers.pass(10_000_000);
  expect(next()).toEqual(['4100 url undefined', '4100 remove 1']);
});

test('a router that gives nothing is asked again only in another network', async () => {
  const { keeper, timers, router, next } = keeperOf();
  router.isUp = false;
  keeper.start(1);
  await timers.pass(10_000_000);
  expect(next()).toEqual(['0 map 1']);
  router.isUp = true;
  keeper.renew();
  await timers.pass(0);
  expect(next()).toEqual(['10000 map 1', '10000 url http://45.9.0.2:1']);
});

test('an attempt that a stop overtakes takes nothing from the next one', async () => {
  const { keeper, timers, router, next } = keeperOf();
  const slow = deferred<boolean>();
  router.answered = slow.promise;
  keeper.start(1);
  await timers.pass(0);
  void keeper.stop();
  keeper.start(1);
  slow.resolve(true);
  await timers.pass(0);
  expect(next()).toEqual(['0 map 1', '0 remove 1', '0 map 1', '0 url http://45.9.0.2:1']);
});
