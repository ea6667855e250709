import type { Page } from 'playwright-core';
import { SerialQueue } from '../../../common/serial-queue.ts';

const queues = new WeakMap<Page, SerialQueue>();

/** Parts of an agent may work on one page: what one was allowed to press, no other changes under its hand. */
export function inPageTurn<Result>(page: Page, job: () => Promise<Result>): Promise<Result> {
  const queue = queues.get(page) ?? new SerialQueue();
  queues.set(page, queue);
  return queue.run(job);
}
