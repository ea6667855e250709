import { expect, test } from 'vitest';
import { minuteMs } from '../../../../common/time/durations.ts';
import { twoPcs } from '../two-pcs.test-support.ts';

test('the latest reading of a plan counts on both PCs, and a clock that is ahead makes none the latest for long', async () => {
  const { home, laptop, meet } = await twoPcs();
  const account = home.accounts.save(home.accounts.blank('claude', { auth: 'cli' }));
  laptop.accounts.save(account);
  const read = (pc: typeof home, usedPercent: number, readAt: number) =>
    pc.accounts.updateLimits(account.id, { windows: [{ name: 'weekly', windowMinutes: 10_080, usedPercent }], readAt });
  const shown = () => [home, laptop].map(({ accounts }) => accounts.get(account.id)?.limits?.windows[0]?.usedPercent);
  const now = home.clock.now();
  read(home, 140, now - 5);
  expect(await meet()).toEqual([]);
  expect(shown()).toEqual([140, 100]);
  read(laptop, 30, now);
  await meet();
  expect(shown()).toEqual([30, 30]);

  const ahead = { ms: 1, at: now, offsetMs: 10 * minuteMs };
  laptop.devices.samples.add(home.pcs.self()?.id ?? '', ahead);
  read(home, 50, now + 90 * minuteMs);
  await meet();
  expect(laptop.accounts.get(account.id)?.limits?.readAt).toBe(now + minuteMs);
});
