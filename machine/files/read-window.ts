import { clamp } from '../../common/clamp.ts';
import { open } from './open-file.ts';

/** An open file, read in windows. A window that reaches past the end comes back shorter. */
export interface WindowReader {
  size: number;
  read(offset: number, length: number): Promise<Buffer>;
}

export async function withWindowReader<T>(path: string, work: (reader: WindowReader) => Promise<T>): Promise<T> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    return await work({
      size,
      async read(offset, length) {
        const start = clamp(offset, 0, size);
        const buffer = Buffer.alloc(clamp(length, 0, size - start));
        const { bytesRead } = await file.read(buffer, 0, buffer.length, start);
        return buffer.subarray(0, bytesRead);
      },
    });
  } finally {
    await file.close();
  }
}

export function readHead(path: string, length: number): Promise<Buffer> {
  return withWindowReader(path, (reader) => reader.read(0, length));
}
