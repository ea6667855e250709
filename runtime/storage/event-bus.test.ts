import { expect, test } from 'vitest';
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
