import { expect, test } from 'vitest';
import { leaveWebsites } from './leave-websites.ts';

test('a page that the person keeps stays, also when the window cannot be brought to the front', async () => {
  const browser = {
    mayGo: async (_: unknown, ask?: (sites: string[]) => Promise<boolean>) => ask?.(['shop.example']) ?? true,
  };
  const ask = async () => 1;
  const show = () => Promise.reject(new Error('The window is gone.'));
  expect(await leaveWebsites('quit', { browser, dialogs: { ask }, title: () => 'Tamsel', show })).toBe(false);
});
