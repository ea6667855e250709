import { expect, test } from 'vitest';
import { LinkedPcs } from './linked-pcs.test-support.ts';

async function twoPcs() {
  const world = new LinkedPcs();
  const home = world.add('home');
  home.write('a', 'Alpha');
  home.write('b', 'Beta');
  const laptop = await world.join(home, 'laptop');
  home.attach();
  await world.settle();
  return { world, home, laptop };
}

test('a PC that links up gets what the other has, and later changes within half a second', async () => {
  const { world, home, laptop } = await twoPcs();
  home.links.online('laptop');
  laptop.links.online('home');
  await world.settle();
  expect(laptop.spaces).toEqual({ a: 'Alpha', b: 'Beta' });
  expect([home.links.steady('laptop'), laptop.links.steady('home')]).toEqual([true, true]);

  home.write('c', 'Gamma');
  laptop.write('a', 'Alpha 2');
  laptop.writeFile('note', 'words');
  await world.settle(400);
  const all = { a: 'Alpha 2', b: 'Beta', c: 'Gamma' };
  expect([home.spaces, laptop.spaces, home.files.get('note')]).toEqual([all, all, 'words']);

  const calls = world.calls.length;
  await world.settle(10_000);
  expect(world.calls.length - calls).toBeLessThan(8);
});
