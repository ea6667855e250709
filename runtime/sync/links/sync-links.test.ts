import { expect, test } from 'vitest';
import { OstrelError } from '../../../common/errors.ts';
import { type LinkedPc, LinkedPcs } from './linked-pcs.test-support.ts';

async function linkedPcs(...names: string[]) {
  const world = new LinkedPcs();
  const home = world.add('home');
  home.write('a', 'Alpha');
  home.write('b', 'Beta');
  const others: LinkedPc[] = [];
  for (const name of names) others.push(await world.join(home, name));
  home.attach();
  const pcs = [home, ...others];
  for (const pc of pcs) for (const other of pcs) world.meet(pc, other);
  await world.settle();
  return { world, home, laptop: others[0] as LinkedPc, studio: others[1] as LinkedPc };
}

test('a PC that links up gets what the other has, and later changes within half a second', async () => {
  const { world, home, laptop } = await linkedPcs('laptop');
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

test('a file that only the link-up with one PC brings to light reaches the others too', async () => {
  const { world, home, laptop, studio } = await linkedPcs('laptop', 'studio');
  home.files.set('found', 'words');
  world.part(home, studio);
  world.part(laptop, studio);
  world.meet(home, studio);
  await world.settle();
  expect([studio.files.get('found'), laptop.files.get('found')]).toEqual(['words', 'words']);
});

test('what a locked keychain holds back comes once it is open, though all else was taken in before', async () => {
  const { world, home, laptop } = await linkedPcs('laptop');
  world.part(home, laptop);
  home.writeFile('key', 'words');
  await world.settle();
  home.files.set('key', 'locked');
  home.write('c', 'Gamma');
  world.meet(home, laptop);
  await world.settle();
  expect([laptop.spaces.c, laptop.files.get('key')]).toEqual(['Gamma', undefined]);

  world.part(home, laptop);
  home.files.set('key', 'words');
  world.meet(home, laptop);
  await world.settle();
  expect(laptop.files.get('key')).toBe('words');
});

test('a record that breaks each call stays behind alone; one that was under way when cables were pulled does not', async () => {
  const { world, home, laptop } = await linkedPcs('laptop');
  const breaks = (id: string, code: 'internal' | 'unavailable') => {
    world.onCall = ({ method, params }) => {
      const units = method === 'sync.units' ? (params.units as { id: string }[]) : [];
      if (units.some((unit) => unit.id === id)) throw new OstrelError(code, 'It broke.');
    };
  };
  breaks('c5', 'internal');
  for (let n = 0; n < 10; n++) home.write(`c${n}`);
  await world.settle(120_000);
  expect(Object.keys(laptop.spaces)).toEqual(['a', 'b', ...[0, 1, 2, 3, 4, 6, 7, 8, 9].map((n) => `c${n}`)]);
  expect(home.links.steady('laptop')).toBe(true);

  breaks('d', 'unavailable');
  home.write('d');
  await world.settle(5000);
  world.onCall = () => {};
  await world.settle(60_000);
  expect(laptop.spaces.d).toBe('d');
});

test('a device that has not exchanged the lists of numbers, or belongs to nobody here, is not listened to', async () => {
  const { home, laptop } = await linkedPcs('laptop');
  const units = { units: [{ k: 'spaces', id: 'x', v: '1.2.99', at: 9, s: { id: 'x', name: 'X' } }] };
  const send = (caller: string) => home.methods['sync.units']?.(units, caller);
  home.restart();
  await expect(send(laptop.name)).rejects.toThrow('exchanged first');
  await expect(send('stranger')).rejects.toThrow('takes no sync from that device');
  expect(home.spaces.x).toBeUndefined();
});
