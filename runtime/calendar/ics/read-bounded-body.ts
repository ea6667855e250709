import { OstrelError } from '../../../common/errors.ts';

/** Refuses a body as soon as it passes the limit, before it is decoded. `what` names it in the refusal. */
export async function readBoundedBody(response: Response, maxBytes: number, what: string): Promise<string> {
  const tooLarge = () => new OstrelError('bad_request', `${what} is larger than ${Math.round(maxBytes / 1e6)} MB.`);
  const chunks: Uint8Array[] = [];
  let size = 0;
  if (Number(response.headers.get('content-length')) > maxBytes) {
    await response.body?.cancel();
    throw tooLarge();
  }
  // Leaving the loop cancels the rest.
  for await (const chunk of response.body ?? []) {
    size += chunk.byteLength;
    if (size > maxBytes) throw tooLarge();
    chunks.push(chunk);
  }
  return new TextDecoder().decode(Buffer.concat(chunks));
}
