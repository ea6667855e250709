import { discardBody } from '../../../models/http/read-body.ts';
import { failedIn } from './error-marks.ts';

/** An abort ends the read with a plain error: the caller knows whether it was a stop or the deadline. */
export async function readCapped(response: Response, max: number, what: string, signal?: AbortSignal): Promise<Buffer> {
  const tooLarge = () => failedIn('answered', `The ${what.toLowerCase()} answer is too large.`);
  if (Number(response.headers.get('content-length')) > max) {
    await discardBody(response);
    throw tooLarge();
  }
  const reader = response.body?.getReader();
  if (!reader) throw failedIn('answered', `${what} returned no answer.`);
  const cancel = () => void reader.cancel().catch(() => {});
  signal?.addEventListener('abort', cancel);
  try {
    const chunks: Uint8Array[] = [];
    for (let total = 0; !signal?.aborted; ) {
      const { done, value } = await reader.read();
      if (signal?.aborted) break;
      if (done) return Buffer.concat(chunks);
      if ((total += value.byteLength) > max) throw tooLarge();
      chunks.push(value);
    }
    throw new Error('The read was aborted.');
  } finally {
    signal?.removeEventListener('abort', cancel);
    cancel();
  }
}
