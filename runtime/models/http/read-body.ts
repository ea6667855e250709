import { tryParseJson } from '../../../common/json.ts';
import { ModelCallError } from '../../../common/models/model-call-error.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { engineErrors } from '../../engines/contract/engine-errors.ts';

const maxErrorBytes = 16 * 1024;

async function readModelStream(
  reader: ReadableStreamDefaultReader<Uint8Array>,
): Promise<ReadableStreamReadResult<Uint8Array>> {
  try {
    return await reader.read();
  } catch {
    throw new ModelCallError(engineErrors.unavailable('The connection to the model was lost. Retry later.'));
  }
}

/** The body's chunks, up to `limit` bytes. The stream is released however the reading ends. */
export async function* bodyChunks(response: Response, limit: number): AsyncGenerator<Uint8Array> {
  const reader = response.body?.getReader();
  if (!reader) return;
  try {
    for (let total = 0; ; ) {
      const { done, value } = await readModelStream(reader);
      if (done) return;
      total += value.byteLength;
      if (total > limit) throw responseTooLarge();
      yield value;
    }
  } finally {
    await reader.cancel().catch(() => {});
  }
}

export async function readModelJson(response: Response, limit = mebibyte): Promise<unknown> {
  if (!response.body) throw new ModelCallError(engineErrors.failed('The provider returned an empty response.'));
  const chunks: Uint8Array[] = [];
  for await (const chunk of bodyChunks(response, limit)) chunks.push(chunk);
  return parseModelJson(new TextDecoder().decode(Buffer.concat(chunks)));
}

export async function readErrorBody(response: Response, limit = maxErrorBytes): Promise<string> {
  const chunks: Uint8Array[] = [];
  let total = 0;
  try {
    for await (const chunk of bodyChunks(response, Number.POSITIVE_INFINITY)) {
      chunks.push(chunk);
      if ((total += chunk.byteLength) >= limit) break;
    }
  } catch {
    // The status already says that the call failed; what has arrived of the body is enough.
  }
  return Buffer.concat(chunks).toString('utf8', 0, limit);
}

export async function discardBody(response: Response): Promise<void> {
  await response.body?.cancel().catch(() => {});
}

export function parseModelJson(text: string): unknown {
  const value = tryParseJson(text);
  if (value === undefined) throw new ModelCallError(engineErrors.failed('The provider returned an invalid response.'));
  return value;
}

export function responseTooLarge(): ModelCallError {
  return new ModelCallError(engineErrors.failed('The model response is too large.'));
}
