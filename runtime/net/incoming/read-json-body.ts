import type { IncomingMessage } from 'node:http';
import { tryParseJson } from '../../../common/json.ts';
import { HttpError } from './answers.ts';
import { fewValues, hasMoreValues } from './json-values.ts';

/** Fails with an `HttpError`; nothing past `cap` bytes is kept. */
export async function readJsonBody(request: IncomingMessage, cap: number): Promise<unknown> {
  const body = await readRequestBody(request, cap);
  if (body.length === 0) throw new HttpError(400, 'bad_request', 'Request body is empty.');
  if (hasMoreValues(body, () => fewValues)) throw new HttpError(413, 'bad_request', 'Request body holds too much.');
  const value = tryParseJson(body.toString());
  if (value === undefined) throw new HttpError(400, 'bad_request', 'Request body is not valid JSON.');
  return value;
}

export function readRequestBody(request: IncomingMessage, cap: number): Promise<Buffer> {
  const tooLarge = () => new HttpError(413, 'bad_request', 'Request body too large.');
  if (Number(request.headers['content-length']) > cap) return Promise.reject(tooLarge());
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = [];
    let size = 0;
    const settle = (outcome: Buffer | HttpError) => {
      request.off('data', onData).off('end', onEnd).off('error', onError).off('aborted', onAborted);
      if (outcome instanceof HttpError) reject(outcome);
      else resolve(outcome);
    };
    const onData = (chunk: Buffer) => {
      size += chunk.length;
      if (size > cap) settle(tooLarge());
      else chunks.push(chunk);
    };
    const onEnd = () => settle(Buffer.concat(chunks, size));
    const onError = () => settle(new HttpError(400, 'bad_request', 'Request body could not be read.'));
    const onAborted = () => settle(new HttpError(400, 'cancelled', 'Request aborted.'));
    request.on('data', onData).on('end', onEnd).on('error', onError).on('aborted', onAborted);
  });
}
