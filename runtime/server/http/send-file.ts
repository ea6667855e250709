import { createReadStream } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { pipeline } from 'node:stream';

/** The body of an answer whose head is written: bytes `start` to `end`, both included. */
export function sendFileBytes(response: ServerResponse, path: string, start: number, end: number): void {
  if (response.req.method === 'HEAD' || end < start) response.end();
  // A failure on either side destroys both, which is all that can be done once the head is out.
  else pipeline(createReadStream(path, { start, end }), response, () => {});
}
