import { expect, test } from 'vitest';
import { KeptTake } from './take-store.ts';

test('a recording that the browser does not store goes to the next widget of its page', async () => {
  const take = KeptTake.begin('compose:1', 'audio/wav');
  take.add(new Blob(['sound']), 1);
  expect(await KeptTake.find('compose:1')).toBeUndefined();
  await take.leave();
  expect(await KeptTake.find('compose:2')).toBeUndefined();
  expect(await KeptTake.find('compose:1')).toBe(take);
  await take.drop();
  await take.leave();
  expect(await KeptTake.find('compose:1')).toBeUndefined();
});
