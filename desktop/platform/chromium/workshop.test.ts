import { expect, test } from 'vitest';
import { deferred } from '../../../common/deferred.ts';
import { shellAddress } from '../../../common/desktop/shell-addresses.ts';
import type { BrowserEvent, BrowserPipe } from './browser-pipe.ts';
import { ChromiumWorkshop } from './workshop.ts';

test('a page that asks without end is answered a few at a time', async () => {
  const listeners = new Map<string, BrowserEvent>();
  const browser = {
    ended: new Promise(() => {}),
    call: async () => ({ sessionId: 'page' }),
    on: (event: string, listener: BrowserEvent) => void listeners.set(event, listener),
  };
  const answer = deferred<{ status: number }>();
  let served = 0;
  const serve = () => {
    served++;
    return answer.promise;
  };
  await ChromiumWorkshop.open(browser as unknown as BrowserPipe, { scripts: true, serve }, () => {});
  const request = { url: shellAddress('ot-file', 'worker', '/video') };
  for (let at = 0; at < 100; at++) listeners.get('Fetch.requestPaused')?.({ request }, 'page');
  await new Promise(setImmediate);
  expect(served).toBe(8);
  answer.resolve({ status: 204 });
  await expect.poll(() => served).toBe(100);
});
