import { expect, test } from 'vitest';
import { LinuxPower } from './power.ts';
import { Programs } from './programs.ts';

test('a login service that is slow to answer keeps the app from nothing', async () => {
  const slow = {
    has: async () => true,
    listen: async () => () => {},
    call: () => new Promise<never>(() => {}),
    property: () => new Promise<never>(() => {}),
  };
  expect(await LinuxPower.open(slow, new Programs({}), {})).toBeInstanceOf(LinuxPower);
});
