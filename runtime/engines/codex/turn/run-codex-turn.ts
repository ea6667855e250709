import { errorText } from '../../../../common/errors.ts';
import { latestQuotaReset } from '../../../../common/models/accounts/paid-use.ts';
import { raceAbort } from '../../../../common/race-abort.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { untrustedSessionText } from '../../cli/native-sessions/native-session-seal.ts';
import { engineErrors, rebuiltFailure } from '../../contract/engine-errors.ts';
import type { EngineRequest, EngineResult } from '../../contract/engine-request.ts';
import { hasTraceCalls, traceAsText } from '../../shared/tool-calls.ts';
import { injectTrace } from '../rebuild/inject-items.ts';
import { type CodexContext, notStartedText } from '../threads/codex-context.ts';
import type { CodexHost } from '../threads/codex-host.ts';
import { abortableRpc } from '../threads/thread-requests.ts';
import { CodexTurn, type OpenThread } from './codex-turn.ts';
import { isHelperTurn, openThread } from './open-thread.ts';
import { codexInput } from './turn-input.ts';
import { failedWith, lostSession, stopped } from './turn-stop.ts';

/** Says nothing about the account. */
const notStarted = { ...engineErrors.unavailable(notStartedText), details: { local: true } };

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
