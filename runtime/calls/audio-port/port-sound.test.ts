import { once } from 'node:events';
import { MessageChannel } from 'node:worker_threads';
import { expect, onTestFinished, test } from 'vitest';
import { everyFrame } from './port-sound.ts';

test('after a moment in which this PC was busy, sound that came meanwhile is read before the frames are made up for', async () => {
  const { port1, port2 } = new MessageChannel();
  onTestFinished(() => port1.close());
  const order: string[] = [];
  port2.on('message', () => order.push('sound'));
  port1.postMessage('');
  await once(port2, 'message');
  await new Promise(setImmediate);
  onTestFinished(everyFrame(() => order.push('frame')));
  order.length = 0;
  port1.postMessage('');
  for (const end = performance.now() + 100; performance.now() < end; );
  await expect.poll(() => order.length).toBeGreaterThan(4);
  expect(order.slice(0, 3)).toEqual(['sound', 'frame', 'frame']);
});
