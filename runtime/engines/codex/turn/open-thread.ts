import { errorText } from '../../../../common/errors.ts';
import { raceAbort } from '../../../../common/race-abort.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { samePath } from '../../../../machine/files/path-keys.ts';
import { engineErrors } from '../../contract/engine-errors.ts';
import { emitEvent } from '../../contract/engine-event.ts';
import type { EngineRequest, EngineResult } from '../../contract/engine-request.ts';
import type { CodexRpc } from '../app-server/codex-connection.ts';
import { type CodexConnection, CodexRpcError, isUnanswered } from '../app-server/codex-connection.ts';
import type { CodexContext } from '../threads/codex-context.ts';
import type { CodexHost } from '../threads/codex-host.ts';
import { imageConfig } from '../threads/thread-config.ts';
import type { ThreadAnswer } from '../threads/thread-requests.ts';
import { abortableRpc, codexHelperThread, codexThreadRequest } from '../threads/thread-requests.ts';
import type { ThreadSettings } from '../threads/thread-settings.ts';
import { dynamicTools, threadSettings } from '../threads/thread-settings.ts';
import type { OpenThread } from './codex-turn.ts';
import { failedWith, lostSession, stopped } from './turn-stop.ts';

const lateEndMs = 10 * secondMs;

/** A helper's call has no tools, and no session unless it keeps one warm. */
export function isHelperTurn({ mcp, tools, session, keep }: EngineRequest): boolean {
  return !mcp && tools.length === 0 && (!session || keep === true);
}

type Opened = OpenThread | Pick<EngineResult, 'stop' | 'error'>;

/** The thread that the turn runs on, or how the turn ends without one. */
export async function openThread(
  context: CodexContext,
  request: EngineRequest,
  host: CodexHost,
  connection: CodexConnection,
): Promise<Opened> {
  const { session, signal, cwd } = request;
  const isHelper = isHelperTurn(request);
  const rpc = abortableRpc(connection, signal);
  try {
    const own = isHelper ? undefined : context.settings(request);
    const { settings = threadSettings(request), guard, scope } = own ?? {};
    const opened = (threadId: string): OpenThread => {
      return { host, rpc: connection, threadId, isHelper, scope };
    };

    if (!session) {
      const { id, path } = await startThread(rpc, request, settings);
      if (!id) return failedWith(engineErrors.failed('Codex did not start a session.'));
      if (!isHelper || request.keep) host.loaded.set(id, { cwd, path, guard });
      if (!isHelper) emitEvent(request, { type: 'session', ref: id, generation: 1 });
      return opened(id);
    }

    const threadId = session.ref;
    if (context.cut.delete(threadId)) return lostSession('Codex could not continue this session.');
    // Codex takes a turn that starts meanwhile for the same one, and would end it too.
    await raceAbort(signal, waitAtMost(lateEndMs, host.lateEnds.get(threadId) ?? Promise.resolve()));
    host.lateEnds.delete(threadId);
    // A loaded thread keeps its configuration, and whatever was approved for the session.
    if (host.loaded.has(threadId) && host.loaded.get(threadId)?.guard !== guard) await host.release(threadId);
    const loaded = host.loaded.get(threadId);
    if (loaded) return samePath(loaded.cwd, cwd) ? opened(threadId) : failedWith(engineErrors.folder('Codex'));
    const { path } = await codexThreadRequest(rpc, 'thread/resume', { ...settings, threadId }, 0);
    host.loaded.set(threadId, { cwd, path, guard });
    return opened(threadId);
  } catch (error) {
    if (signal.aborted) return stopped();
    if (isUnanswered(error)) return failedWith({ code: 'timeout', message: 'Codex did not open the session in time.' });
    const isRefusal = error instanceof CodexRpcError;
    if (isRefusal && session) return lostSession('Codex could not resume this session.');
    context.options.log('codex session not opened', { account: request.account.id, error: errorText(error) });
    const unopened = engineErrors.unavailable('Codex could not open the session.');
    return failedWith(isRefusal ? unopened : { ...unopened, details: { local: true } });
  }
}

function startThread(rpc: CodexRpc, request: EngineRequest, settings: ThreadSettings): Promise<ThreadAnswer> {
  const params = { ...settings, dynamicTools: dynamicTools(request.tools) };
  const isHelper = isHelperTurn(request);
  if (request.nativeTools === 'image') {
    const config = { ...settings.config, ...imageConfig() };
    return codexThreadRequest(rpc, 'thread/start', { ...params, config, environments: [], ephemeral: isHelper });
  }
  return isHelper ? codexHelperThread(rpc, params) : codexThreadRequest(rpc, 'thread/start', params, 0);
}
