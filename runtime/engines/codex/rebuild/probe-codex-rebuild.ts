import { errorText } from '../../../../common/errors.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import type { RebuildProbe } from '../../contract/session-requests.ts';
import type { CodexRpc } from '../app-server/codex-connection.ts';
import { CodexRpcError } from '../app-server/codex-connection.ts';
import { deleteThread, threadIn, threadLimitMs, threadSource } from '../threads/thread-requests.ts';
import type { ThreadSettings } from '../threads/thread-settings.ts';
import { dynamicTools } from '../threads/thread-settings.ts';
import { countItems } from './inject-items.ts';
import { callItems, messageItem } from './response-items.ts';

const probeTool = {
  name: 'ostrel.probe',
  description: 'A probe of the app.',
  inputSchema: { type: 'object' as const },
};

/** Tries on a scratch thread what this version of Codex takes. No model is asked. */
export async function probeCodexRebuild(rpc: CodexRpc, settings: ThreadSettings): Promise<RebuildProbe> {
  let threadId = '';
  const inject = (items: JsonObject[]) => rpc.request('thread/inject_items', { threadId, items }, 30 * secondMs);
  try {
    const params = { ...settings, dynamicTools: dynamicTools([probeTool]), threadSource };
    threadId = threadIn(await rpc.request('thread/start', params, threadLimitMs)).id;
    if (!threadId) return { ok: false, reason: 'thread/start gave no thread' };
    await inject([
      messageItem('user', 'Probe of the app: an earlier request.'),
      ...callItems({ as: 'hub', name: probeTool.name, args: {}, callId: 'call_probe_1', output: 'ok' }),
      messageItem('assistant', 'Probe of the app: an earlier answer.'),
    ]);
    const verify = (await countItems(rpc, threadId)) ? 'count' : 'accepted';
    const script = callItems({
      as: 'custom',
      name: 'exec',
      args: { source: '1' },
      callId: 'call_probe_2',
      output: 'ok',
    });
    return {
      ok: true,
      verify,
      custom: await inject(script).then(
        () => true,
        () => false,
      ),
    };
  } catch (error) {
    const code = error instanceof CodexRpcError ? `${error.rpcCode}: ` : '';
    return { ok: false, reason: code + firstChars(errorText(error), 160) || 'failed' };
  } finally {
    if (threadId) await deleteThread(rpc, threadId).catch(() => {});
  }
}
