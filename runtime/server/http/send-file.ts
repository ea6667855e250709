import type { ServerResponse } from 'node:http';
import { pipeline } from 'node:stream';
import { attempt } from '../../../common/attempt.ts';
import { createReadStream } from '../../../machine/files/open-file.ts';

/** The body of an answer whose head is written: bytes `start` to `end`, both included. */
export function sendFileBytes(response: ServerResponse, path: string, start: number, end: number): void {
  if (response.req.method === 'HEAD' || end < start) response.end();
  else {
    const bytes = attempt(() => createReadStream(path, { start, end }));
    // A failure on either side destroys both, which is all that can be done once the head is out.
    if (bytes) pipeline(bytes, response, () => {});
    else response.destroy();
  }
}
