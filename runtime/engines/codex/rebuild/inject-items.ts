import { errorText } from '../../../../common/errors.ts';
import { asObject, asText, type JsonObject } from '../../../../common/json.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { TraceCall } from '../../contract/engine-request.ts';
import type { RebuildProbe } from '../../contract/session-requests.ts';
import { traceCallId } from '../../shared/tool-calls.ts';
import type { CodexRpc } from '../app-server/codex-connection.ts';
import { threadLimitMs } from '../threads/thread-requests.ts';
import { callItems } from './response-items.ts';

const chunkChars = mebibyte;
const maxPages = 100;

export async function injectItems(
  rpc: CodexRpc,
  threadId: string,
  items: JsonObject[],
  verify?: RebuildProbe['verify'],
): Promise<void> {
  for (const [index, chunk] of chunksOf(items).entries()) {
    await rpc.request('thread/inject_items', { threadId, items: chunk }, threadLimitMs).catch((error) => {
      throw new Error(
        `thread/inject_items refused chunk ${index + 1}: ${firstChars(errorText(error), 200) || 'failed'}`,
      );
    });
  }
  if (verify !== 'count') return;
  const expected = items.filter(({ type }) => type === 'message').length;
  const count = await countItems(rpc, threadId);
  if (count === undefined || count < expected) {
    throw new Error(`item mismatch: ${count ?? 'no'} listed, at least ${expected} expected`);
  }
}

/** Hands calls to the model as if it had made them. */
export function injectTrace(rpc: CodexRpc, threadId: string, runId: string, calls: TraceCall[]): Promise<void> {
  const items = calls.flatMap(({ tool: name, args, output }, n) =>
    callItems({ as: 'hub', name, args, output, callId: traceCallId(runId, n) }),
  );
  return injectItems(rpc, threadId, items);
}

/** Nothing when Codex does not list them. */
export async function countItems(rpc: CodexRpc, threadId: string): Promise<number | undefined> {
  let count = 0;
  let cursor: unknown = null;
  for (let page = 0; page < maxPages && (page === 0 || cursor); page++) {
    const answer = await rpc
      .request('thread/items/list', { threadId, cursor, limit: 100 })
      .then(asObject, () => undefined);
    if (!Array.isArray(answer?.data)) return undefined;
    count += answer.data.length;
    cursor = answer.nextCursor;
  }
  return count;
}

/** A call and its output stay in one chunk. */
function chunksOf(items: JsonObject[]): JsonObject[][] {
  const chunks: JsonObject[][] = [];
  let chars = Infinity;
  for (const item of items) {
    if (chars > chunkChars && !asText(item.type).endsWith('_output')) {
      chunks.push([]);
      chars = 0;
    }
    chunks.at(-1)?.push(item);
    chars += JSON.stringify(item).length;
  }
  return chunks;
}
