import { attempt } from '../../../common/attempt.ts';

export const browserHeaders = {
  'user-agent':
    'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/130.0 Safari/537.36',
  accept: 'text/html',
  'accept-language': 'en;q=0.8,de;q=0.7',
};

interface Body {
  bytes: Buffer;
  isCut: boolean;
}

/** At most `maxBytes` of an answer; the rest is cancelled. */
export async function readBytes(response: Response, maxBytes: number): Promise<Body> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk);
    size += chunk.length;
    if (size > maxBytes) break;
  }
  return { bytes: Buffer.concat(chunks, Math.min(size, maxBytes)), isCut: size > maxBytes };
}

/** The same as text, in the character set that the answer names. */
export async function readBody(response: Response, maxBytes: number): Promise<{ text: string; isCut: boolean }> {
  const { bytes, isCut } = await readBytes(response, maxBytes);
  const declared = `${response.headers.get('content-type')} ${/<meta[^<>]*charset[^<>]*>/i.exec(bytes.toString('latin1', 0, 2048)) ?? ''}`;
  const charset = /charset=["']?([\w-]+)/i.exec(declared)?.[1];
  return { text: (attempt(() => new TextDecoder(charset)) ?? new TextDecoder()).decode(bytes), isCut };
}
