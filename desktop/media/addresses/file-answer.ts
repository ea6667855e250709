import { createReadStream, type ReadStream } from 'node:fs';
import { parseByteRange } from '../../../common/byte-range.ts';
import type { PageAnswer, PageRequest } from '../../platform/shell.ts';

interface ServedFile {
  path: string;
  size: number;
  headers: Record<string, string>;
  /** The body of an answer to a range that the file does not have. */
  refusal?: string;
  onStream?(stream: ReadStream): void;
}

/** A file, or the one range of it that the request asks for. */
export function fileAnswer({ method, headers: asked }: PageRequest, file: ServedFile): PageAnswer {
  const { path, size, refusal, onStream } = file;
  const headers = { ...file.headers, 'Accept-Ranges': 'bytes' };
  const range = parseByteRange(asked.range, size);
  if (range === 'invalid') {
    return { status: 416, headers: { ...headers, 'Content-Range': `bytes */${size}` }, body: refusal };
  }
  const { start, end } = range ?? { start: 0, end: size - 1 };
  const answer = {
    status: range ? 206 : 200,
    headers: {
      ...headers,
      'Content-Length': String(end - start + 1),
      ...(range && { 'Content-Range': `bytes ${start}-${end}/${size}` }),
    },
  };
  if (method === 'HEAD' || end < start) return answer;
  const body = createReadStream(path, { start, end });
  onStream?.(body);
  return { ...answer, body };
}
