import { secondMs } from '../../../common/time/durations.ts';
import { timeLimit } from '../../../common/time/time-limit.ts';
import { bodyWithin } from './bytes-within.ts';

const requestMs = 20 * secondMs;

interface CloudRequest {
  method?: 'GET' | 'POST' | 'DELETE';
  headers?: Record<string, string>;
  body?: string;
  /** Unless given, the answer's body is not read. */
  maxBytes?: number;
}

/** One exchange with the maker's cloud project. Any answer is a result; a redirect or none is a failure. */
export async function cloudRequest(
  address: string,
  { method = 'GET', headers, body, maxBytes = 0 }: CloudRequest,
): Promise<{ status: number; body: Buffer }> {
  const signal = timeLimit(requestMs);
  const response = await fetch(address, { method, headers, body, signal, redirect: 'error', credentials: 'omit' });
  const { status } = response;
  if (maxBytes <= 0) {
    await response.body?.cancel().catch(() => {});
    return { status, body: Buffer.alloc(0) };
  }
  const bytes = await bodyWithin(response, maxBytes);
  if (!bytes) throw new Error('oversized response');
  return { status, body: bytes };
}

export function postJson(address: string, json: string): Promise<{ status: number }> {
  return cloudRequest(address, { method: 'POST', headers: { 'content-type': 'application/json' }, body: json });
}
