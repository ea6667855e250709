import { errorText } from '../../../../common/errors.ts';
import { latestQuotaReset } from '../../../../common/models/accounts/paid-use.ts';
import { raceAbort } from '../../../../common/race-abort.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { samePath } from '../../../../machine/files/path-keys.ts';
import { untrustedSessionText } from '../../cli/native-sessions/native-session-seal.ts';
import { engineErrors, rebuiltFailure } from '../../contract/engine-errors.ts';
import { emitEvent } from '../../contract/engine-event.ts';
import type { EngineRequest, EngineResult } from '../../contract/engine-request.ts';
import { hasTraceCalls, traceAsText } from '../../shared/tool-calls.ts';
import { type CodexConnection, type CodexRpc, CodexRpcError, isUnanswered } from '../app-server/codex-connection.ts';
import { injectTrace } from '../rebuild/inject-items.ts';
import { type CodexContext, notStartedText } from '../threads/codex-context.ts';
import type { CodexHost } from '../threads/codex-host.ts';
import { imageConfig } from '../threads/thread-config.ts';
import { abortableRpc, codexHelperThread, codexThreadRequest, type ThreadAnswer } from '../threads/thread-requests.ts';
import { dynamicTools, type ThreadSettings, threadSettings } from '../threads/thread-settings.ts';
import { CodexTurn, type OpenThread } from './codex-turn.ts';
import { codexInput } from './turn-input.ts';
import { failedWith, lostSession, stopped } from './turn-stop.ts';

/** Says nothing about the account. */
const notStarted = { ...engineErrors.unavailable(notStartedText), details: { local: true } };

const lateEndMs = 10 * secondMs;

/** `running` holds the turn under its run id for as long as it lasts. */
export async function runCodexTurn(
  context: CodexContext,
  request: EngineRequest,
  running: Map<string, CodexTurn>,
): Promise<EngineResult> {
  const { account, session, signal, runId } = request;
  const isHelper = isHelperTurn(request);
  if (session && !isHelper && !(await context.trust.trusted(account, session.ref))) {
    return { text: '', ...lostSession(untrustedSessionText) };
  }
  const connect = async () => {
    const host = await context.host(account);
    return { host, rpc: await host.server.rpc() };
  };
  const { host, rpc } = await raceAbort(signal, connect()).catch(() => ({ host: undefined, rpc: undefined }));
  if (!host) return { text: '', ...(signal.aborted ? stopped() : failedWith(notStarted)) };

  const release = host.server.beginTurn();
  const thread = await openThread(context, request, host, rpc);
  if ('stop' in thread) {
    release();
    return { text: '', ...thread };
  }
  const { threadId } = thread;
  const isKept = !isHelper || request.keep;
  const turn = new CodexTurn(context, request, thread);
  running.set(runId, turn);
  if (!isHelper) context.trust.opened(account, threadId);
  try {
    const traceRefusal = await passTrace(request, thread);
    const input = [...(traceRefusal && request.trace ? [traceAsText(request.trace.calls)] : []), ...request.input];
    const result = await turn.run(codexInput({ ...request, input }, context.models.hears(request.model)));
    if (traceRefusal) result.traceAsText = traceRefusal;
    if (isKept) result.session = { ref: threadId, generation: session?.generation ?? 1, turn: turn.turnId };
    if (result.error?.details?.codeHost) await context.refreshCodexExecutable().catch(() => {});
    if (result.stop === 'limit' && result.error) result.error.retryAfterMs ??= untilReset(host, request, context);
    const neverRan = !turn.turnId && result.stop === 'interrupted';
    return !neverRan && context.fresh.delete(threadId) ? rebuiltFailure(result) : result;
  } finally {
    if (running.get(runId) === turn) running.delete(runId);
    if (!isHelper) void context.seal(account, host, threadId);
    if (!isKept) void host.release(threadId);
    release();
  }
}

/** Gives the reason when Codex does not take the calls as calls. */
async function passTrace(
  { trace, runId, signal }: EngineRequest,
  { rpc, threadId }: OpenThread,
): Promise<string | undefined> {
  if (!hasTraceCalls(trace)) return undefined;
  return injectTrace(abortableRpc(rpc, signal), threadId, runId, trace.calls).then(
    () => undefined,
    (error) => firstChars(errorText(error), 200) || 'refused',
  );
}

function untilReset(
  { lastLimits }: CodexHost,
  { model }: EngineRequest,
  { options }: CodexContext,
): number | undefined {
  const now = options.clock.now();
  const at = latestQuotaReset(lastLimits, now, model);
  return at && at - now;
}

/** A helper's call has no tools, and no session unless it keeps one warm. */
function isHelperTurn({ mcp, tools, session, keep }: EngineRequest): boolean {
  return !mcp && tools.length === 0 && (!session || keep === true);
}

type Opened = OpenThread | Pick<EngineResult, 'stop' | 'error'>;

/** The thread that the turn runs on, or how the turn ends without one. */
async function openThread(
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
