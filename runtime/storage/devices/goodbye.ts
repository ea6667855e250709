import { isPlainObject } from '../../../common/json.ts';
import type { AwayReason } from '../../../common/records/device.ts';

const byeTimeoutMs = 1500;

interface OpenLink {
  call(method: string, params: unknown, options: { timeoutMs: number }): Promise<unknown>;
}

/** Tells the linked PCs that this one goes away. Whoever does not hear it notices the lost link instead. */
export async function sendBye(links: Iterable<OpenLink>, reason: AwayReason | 'left'): Promise<void> {
  await Promise.allSettled(
    Array.from(links, async (link) => link.call('device.bye', { reason }, { timeoutMs: byeTimeoutMs })),
  );
}

/** Whether a goodbye says that its sender has left the company for good. */
export function isLeftNotice(params: unknown): boolean {
  return isPlainObject(params) && params.reason === 'left';
}

/** Whether it comes back at once as the device of somebody else. */
export function hasMoved(params: unknown): boolean {
  return isLeftNotice(params) && isPlainObject(params) && params.moved === true;
}
