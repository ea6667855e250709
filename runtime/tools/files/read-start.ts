import { open } from 'node:fs/promises';

/** At most `maxBytes` from the file's start. */
export async function readStart(path: string, maxBytes: number): Promise<Buffer> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(maxBytes), 0, maxBytes, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

/** Nothing for bytes that are no text. */
export function encodingOf(bytes: Buffer): 'utf-8' | 'utf-16le' | undefined {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le';
  return bytes.subarray(0, 8192).includes(0) ? undefined : 'utf-8';
}

export function decodeText(bytes: Buffer): string | undefined {
  const encoding = encodingOf(bytes);
  return encoding && new TextDecoder(encoding).decode(bytes);
}
