import { expect, test } from 'vitest';
import { secondMs } from '../../../../common/time/durations.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import { KeptProcesses } from './kept-processes.ts';

test('the least recently used process makes room, and memory relief takes the idle ones', async () => {
  const services = await testServices();
  const pool = new KeptProcesses(services);
  const refs = ['a', 'b', 'c', 'd', 'e'];
  for (const ref of refs) {
    services.clock.advance(20 * secondMs);
    pool.start(ref, 'account', { command: '/bin/cat', env: {} }, () => {});
  }
  const live = () => refs.filter((ref) => pool.get(ref)).join('');
  expect([live(), pool.closeIdle(), live()]).toEqual(['bcde', 1, 'cde']);
  pool.closeAll('other');
  expect(live()).toBe('cde');
  pool.closeAll();
  await expect.poll(() => services.supervisor.leases()).toEqual([]);
});
