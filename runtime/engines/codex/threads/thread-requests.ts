import type { JsonObject } from '../../../../common/json.ts';
import { asObject, asText } from '../../../../common/json.ts';
import { raceAbort } from '../../../../common/race-abort.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { engineErrors } from '../../contract/engine-errors.ts';
import type { CodexRpc } from '../app-server/codex-connection.ts';
import { tryRequest } from '../app-server/codex-connection.ts';
import { shellFeatures, switchedOff } from '../app-server/features.ts';
import { helperConfig, workConfig } from './thread-config.ts';
import type { ThreadSettings } from './thread-settings.ts';

export const threadLimitMs = 2 * minuteMs;
export const threadSource = 'chatgpt_hidden';

const helperNote =
  'The functions offered in this thread reach nothing, and no tool my instructions name is behind them. My answer is my reply, not a function call.';

const marks = {
  'thread/start': { threadSource, experimentalRawEvents: true },
  'thread/fork': { threadSource, excludeTurns: true },
  'thread/resume': { excludeTurns: true },
};

export interface ThreadAnswer {
  id: string;
  /** The file in which Codex keeps the thread. */
  path?: string;
}

export async function codexThreadRequest(
  rpc: CodexRpc,
  method: keyof typeof marks,
  params: ThreadSettings,
  timeoutMs = threadLimitMs,
): Promise<ThreadAnswer> {
  const work = workConfig();
  const features = { ...work.features, ...asObject(params.config.features), ...switchedOff(shellFeatures) };
  const config = { ...work, ...params.config, features };
  return threadIn(await rpc.request(method, { ...params, ...marks[method], config }, timeoutMs));
}

/** A thread with Codex's tools switched off, which Codex does not keep. */
export async function codexHelperThread(rpc: CodexRpc, params: ThreadSettings): Promise<ThreadAnswer> {
  const given = asText(params.developerInstructions);
  const helper = {
    developerInstructions: given.trim() ? `${given}\n\n${helperNote}` : helperNote,
    config: { ...params.config, ...helperConfig() },
    environments: [],
    ephemeral: true,
  };
  return threadIn(await rpc.request('thread/start', { dynamicTools: [], ...params, ...helper }, threadLimitMs));
}

export function threadIn(answer: unknown): ThreadAnswer {
  const { id, path } = asObject(asObject(answer).thread);
  return { id: asText(id), path: asText(path) || undefined };
}

export function releaseThread(rpc: CodexRpc, threadId: string): Promise<boolean> {
  return tryRequest(rpc, 'thread/unsubscribe', { threadId });
}

export function deleteThread(rpc: CodexRpc, threadId: string): Promise<unknown> {
  return rpc.request('thread/delete', { threadId }, 30 * secondMs);
}

export function cleanTerminals(rpc: CodexRpc, threadId: string): Promise<boolean> {
  return tryRequest(rpc, 'thread/backgroundTerminals/clean', { threadId }, 5 * secondMs);
}

/**
 * Requests that a stopped turn does not wait for. What such a request still starts is ended again; `onUndo` hears of
 * that work.
 */
export function abortableRpc(
  rpc: CodexRpc,
  signal: AbortSignal,
  onUndo?: (undone: Promise<unknown>) => void,
): CodexRpc {
  const undo = async (method: string, { threadId }: JsonObject, answer: unknown) => {
    const [started, turnId] = [threadIn(answer).id, asText(asObject(asObject(answer).turn).id)];
    if (method === 'thread/start' && started) await releaseThread(rpc, started);
    if (method === 'turn/start' && turnId) await tryRequest(rpc, 'turn/interrupt', { threadId, turnId });
  };
  return {
    async request(method, params = {}, timeoutMs) {
      const stopped = () => new Error(engineErrors.cancelled().message);
      if (signal.aborted) throw stopped();
      const sent = rpc.request(method, params, timeoutMs);
      return raceAbort(signal, sent).catch((error) => {
        if (!signal.aborted) throw error;
        const undone = sent.then((answer) => undo(method, params, answer)).catch(() => {});
        onUndo?.(undone);
        throw stopped();
      });
    },
  };
}
