import { expect, test } from 'vitest';
import { Held } from './held.ts';

const minute = 60_000;

function heldFolders() {
  const world = { now: 0, folders: ['Inbox'], reads: 0, changed: () => {} };
  const read = async () => {
    world.reads += 1;
    return [...world.folders];
  };
  const held = new Held(read, { told: (end) => (world.changed = end), maxAgeMs: minute, now: () => world.now });
  return { world, held };
}

test('a held value ends by a word, by its age and by what contradicts it', async () => {
  const { world, held } = heldFolders();
  await held.get();
  world.folders.push('Offers');
  expect(await held.get()).toEqual(['Inbox']);
  expect(await held.find((folders) => folders.find((name) => name === 'Offers'))).toBe('Offers');
  expect(world.reads).toBe(2);

  world.changed();
  await held.get();
  world.now += minute;
  await held.get();
  expect(world.reads).toBe(4);
});

test('a refusal is believed once the value behind it is new', async () => {
  const { world, held } = heldFolders();
  const open = async (folders: string[]) => folders.at(1) ?? Promise.reject(new Error('unknown folder'));
  const isUnknown = () => true;
  await held.get();
  world.folders.push('Offers');
  expect(await held.use(open, isUnknown)).toBe('Offers');

  world.folders.pop();
  world.changed();
  await expect(held.use(open, isUnknown)).rejects.toThrow('unknown folder');
  expect(world.reads).toBe(3);
});

test('a read that failed is tried again', async () => {
  let isDown = true;
  const read = async () => (isDown ? Promise.reject(new Error('down')) : 'up');
  const held = new Held(read, { told: 'nobody tells', maxAgeMs: minute, now: () => 0 });
  await expect(held.get()).rejects.toThrow('down');
  isDown = false;
  expect(await held.get()).toBe('up');
});
