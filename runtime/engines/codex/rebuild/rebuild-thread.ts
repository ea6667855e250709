import type { JsonObject } from '../../../../common/json.ts';
import type { Account } from '../../../../common/records/account.ts';
import { samePath } from '../../../../machine/files/path-keys.ts';
import { untrustedSessionText } from '../../cli/native-sessions/native-session-seal.ts';
import type { SessionRef } from '../../contract/engine-request.ts';
import type { ForkRequest, RebuildRequest } from '../../contract/session-requests.ts';
import type { CodexRpc } from '../app-server/codex-connection.ts';
import { CodexRpcError, isUnanswered } from '../app-server/codex-connection.ts';
import type { CodexContext } from '../threads/codex-context.ts';
import type { CodexHost } from '../threads/codex-host.ts';
import { codexThreadRequest, deleteThread, threadIn, threadLimitMs } from '../threads/thread-requests.ts';
import { dynamicTools } from '../threads/thread-settings.ts';
import { injectItems } from './inject-items.ts';
import { codexRebuildItems } from './response-items.ts';

export async function rebuildThread(
  context: CodexContext,
  request: RebuildRequest,
): Promise<SessionRef & { items: number }> {
  const { account, model, toolNames, probe, revert, generation } = request;
  if (revert) await assertTrusted(context, account, revert.ref);
  const items = codexRebuildItems(request.items, { accountId: account.id, model, toolNames, custom: probe.custom });
  if (items.length === 0) throw new Error('nothing to rebuild');
  const ref = await context.working(account, (rpc, host) => {
    const job = { context, request, rpc, host, items };
    return revert ? revertThread(job, revert) : fillNewThread(job);
  });
  return { ref, generation, items: items.length };
}

export async function forkThread(context: CodexContext, request: ForkRequest): Promise<SessionRef> {
  const { account, parentRef, lastTurn } = request;
  await assertTrusted(context, account, parentRef);
  return context.working(account, async (rpc, host) => {
    const cwd = request.cwd || host.loaded.get(parentRef)?.cwd;
    if (!cwd) throw new Error('the folder of the forked session is unknown');
    const { settings, guard } = context.settings({ ...request, cwd });
    const params = { ...settings, threadId: parentRef, lastTurnId: lastTurn };
    const { id, path } = await codexThreadRequest(rpc, 'thread/fork', params);
    if (!id) throw new Error('thread/fork gave no thread');
    host.loaded.set(id, { cwd, path, guard });
    void context.seal(account, host, id);
    return { ref: id, generation: 1 };
  });
}

interface Job {
  context: CodexContext;
  request: RebuildRequest;
  rpc: CodexRpc;
  host: CodexHost;
  items: JsonObject[];
}

async function fillNewThread({ context, request, rpc, host, items }: Job): Promise<string> {
  const { settings, guard } = context.settings(request);
  const params = { ...settings, dynamicTools: dynamicTools(request.tools) };
  const { id, path } = await codexThreadRequest(rpc, 'thread/start', params);
  if (!id) throw new Error('thread/start gave no thread');
  try {
    await injectItems(rpc, id, items, request.probe.verify);
  } catch (error) {
    await deleteThread(rpc, id).catch(() => {});
    throw error;
  }
  host.loaded.set(id, { cwd: request.cwd, path, guard });
  context.fresh.add(id);
  void context.seal(request.account, host, id);
  return id;
}

async function revertThread(
  { context, request, rpc, host, items }: Job,
  { ref: threadId, beforeTurn }: NonNullable<RebuildRequest['revert']>,
): Promise<string> {
  const { account, cwd } = request;
  const { settings, guard } = context.settings(request);
  const resume = () => codexThreadRequest(rpc, 'thread/resume', { ...settings, threadId });
  const thread = host.loaded.get(threadId) ?? { cwd, guard, path: (await resume()).path };
  if (!samePath(thread.cwd, cwd)) throw new Error('the session runs in another folder');
  host.loaded.set(threadId, thread);
  context.trust.opened(account, threadId);
  try {
    const answer = await rpc.request('thread/revert', { threadId, beforeTurnId: beforeTurn }, threadLimitMs);
    thread.path = threadIn(answer).path;
    await injectItems(rpc, threadId, items);
  } catch (error) {
    // Only Codex's refusal of the revert itself leaves the thread as it was.
    if (!(error instanceof CodexRpcError) || isUnanswered(error)) context.cut.add(threadId);
    throw error;
  } finally {
    void context.seal(account, host, threadId);
  }
  // Only a resume tells the thread's tokens as they now stand. Without them a repeated report would be booked.
  await host.release(threadId);
  return threadId;
}

async function assertTrusted({ trust }: CodexContext, account: Account, ref: string): Promise<void> {
  if (!(await trust.trusted(account, ref))) throw new Error(untrustedSessionText);
}
