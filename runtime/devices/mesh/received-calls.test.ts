import { expect, test } from 'vitest';
import { mebibyte } from '../../../common/sizes.ts';
import { ReceivedCalls } from './received-calls.ts';

test('a colleague’s many PCs have room together, and the first call of each method always begins', () => {
  const received = new ReceivedCalls();
  const begun: string[] = [];
  const add = (pc: string, method: string, person?: string) => {
    const begin = () => void begun.push(`${pc} ${method}`);
    received.of(pc, person).add({ method, bytes: 2 * mebibyte, channel: { hasRoom: true }, begin });
  };
  for (let count = 0; count < 4; count++) add('laptop', 'sync.units', 'Ann');
  for (const method of ['sync.units', 'sync.units', 'ping']) add('tablet', method, 'Ann');
  for (let count = 0; count < 2; count++) add('office', 'sync.units');
  expect(begun).toEqual([
    'laptop sync.units',
    'laptop sync.units',
    'laptop sync.units',
    'tablet sync.units',
    'tablet ping',
    'office sync.units',
    'office sync.units',
  ]);
  expect(received.of('laptop', 'Ann').waiting).toEqual({ calls: 1, bytes: 2 * mebibyte });
});
