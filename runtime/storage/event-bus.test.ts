import { expect, test } from 'vitest';
import { nextRound } from '../../machine/next-round.ts';
import { EventBus } from './event-bus.ts';

test('listeners run in order past a failing one, as they stand when their turn comes', () => {
  const heard: string[] = [];
  const bus = new EventBus((error, event) => heard.push(`${event} failed: ${error}`));
  bus.onAny((event) => heard.push(`any ${event}`));
  bus.on('notify', () => {
    remove();
    bus.on('notify', () => heard.push('added'));
    throw 'oops';
  });
  const remove = bus.on('notify', () => heard.push('removed'));

  bus.emit('notify', { kind: 'info', title: '', body: '', toast: false });

  expect(heard).toEqual(['notify failed: oops', 'added', 'any notify']);
});

test('a look at everything runs once for all that changes meanwhile, and not after its end', async () => {
  const bus = new EventBus();
  let looks = 0;
  const stop = bus.onMany(
    'numbers.changed',
    () => looks++,
    ({ list }) => list === 'devices',
  );
  const change = async (list: 'users' | 'devices') => {
    for (let n = 0; n < 3; n++) bus.emit('numbers.changed', { list, n });
    await nextRound();
    return looks;
  };
  expect([await change('users'), await change('devices'), await change('devices')]).toEqual([0, 1, 2]);
  bus.emit('numbers.changed', { list: 'devices', n: 1 });
  stop();
  expect(await change('devices')).toBe(2);
});
