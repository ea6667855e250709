/** The whole of a body; nothing as soon as it declares or brings more than `maxBytes`. */
export async function bytesWithin(
  body: AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
  contentLength: string | null | undefined,
  maxBytes: number,
): Promise<Buffer | undefined> {
  if (Number(contentLength) > maxBytes) return undefined;
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body) {
    size += chunk.length;
    if (size > maxBytes) return undefined;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** The same for a web answer. Whatever is left of it is given up. */
export async function bodyWithin(response: Response, maxBytes: number): Promise<Buffer | undefined> {
  try {
    return await bytesWithin(response.body ?? [], response.headers.get('content-length'), maxBytes);
  } finally {
    await response.body?.cancel().catch(() => {});
  }
}
