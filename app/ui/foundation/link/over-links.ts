import { rpc } from './rpc.ts';
import { failedWith, lostText } from './rpc-error.ts';

/** Does work again that a lost link has failed, once there is a new one. For work that does no harm when it is done twice. */
export async function overLinks<Result>(work: () => Promise<Result>, signal: AbortSignal): Promise<Result> {
  for (;;) {
    signal.throwIfAborted();
    try {
      return await work();
    } catch (error) {
      if (!failedWith(error, 'unavailable') || (error as Error).message !== lostText) throw error;
    }
    await nextLink(signal);
  }
}

function nextLink(signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    if (rpc.isOpen || signal.aborted) return resolve();
    const stop = rpc.onOpen(done);
    signal.addEventListener('abort', done, { once: true });
    function done(): void {
      stop();
      signal.removeEventListener('abort', done);
      resolve();
    }
  });
}
