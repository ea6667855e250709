import { expect, test } from 'vitest';
import { FairPlaces } from './guest-places.ts';

test.each([
  ['203.0.113.5', (n: number) => `198.51.100.${n}`],
  ['2001:db8:1::5', (n: number) => `2001:db8:2:${n}::1`],
])('%s keeps its place while neighbours elsewhere each take one', (address, neighbour) => {
  const gone: string[] = [];
  const places = new FairPlaces<string>({ each: 4, all: 4 }, (guest) => gone.push(guest));
  places.add(address, address);
  const crowd = Array.from({ length: 20 }, (_, n) => neighbour(n));
  for (const each of crowd) places.add(each, each);
  expect(gone).toEqual(crowd.slice(0, -3));
});
