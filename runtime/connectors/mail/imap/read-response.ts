import { mebibyte } from '../../../../common/sizes.ts';
import type { ImapLineReader } from '../wire/line-reader.ts';

/** A line of text, or the literal that a line announced at its end. */
export type ImapChunk = string | Buffer;

const maxResponseBytes = 64 * mebibyte;
const maxLiterals = 20_000;

/** Line, literal, line, literal, …, line. */
export async function readResponse(reader: ImapLineReader): Promise<ImapChunk[]> {
  const start = reader.consumed;
  const chunks: ImapChunk[] = [];
  for (;;) {
    const line = await reader.line();
    chunks.push(line);
    const [, size] = /\{(\d{1,10})\+?\}$/.exec(line.slice(-13)) ?? [];
    if (!size) return chunks;
    chunks.push(await reader.bytes(Number(size)));
    if (chunks.length > 2 * maxLiterals || reader.consumed - start > maxResponseBytes)
      throw new Error('response too large');
  }
}
