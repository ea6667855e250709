import { expect, test } from 'vitest';
import { ThumbCache } from './thumb-cache.ts';

test('three thumbnails are fetched at a time, each once; 300 are kept, and a miss for a minute', async () => {
  let [now, running, most, fetched] = [0, 0, 0, 0];
  const cache = new ThumbCache(
    async (id) => {
      most = Math.max(most, ++running);
      fetched++;
      await null;
      running--;
      if (id === 'broken') throw new Error('No.');
      return { mime: 'image/png', dataBase64: id };
    },
    () => now,
  );
  const ids = ['broken', ...Array.from({ length: 300 }, (_, at) => `${at}`)];
  await Promise.all([...ids, ...ids].map((id) => cache.get(id)));
  expect([most, fetched]).toEqual([3, 301]);

  cache.peek('0');
  await cache.get('300');
  expect(['0', '1', 'broken'].map((id) => cache.peek(id))).toEqual(['data:image/png;base64,0', undefined, null]);
  now = 60_000;
  expect(cache.peek('broken')).toBeUndefined();
});
