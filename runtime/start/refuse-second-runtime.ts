import { readFileSync } from 'node:fs';
import { OstrelError } from '../../common/errors.ts';
import { isPlainObject } from '../../common/json.ts';
import { resolveRealPath } from '../security/real-path.ts';
import { type LaunchRecord, readRuntimeJson, runtimeJsonFile } from '../storage/runtime-json.ts';

const answerMs = 3000;

/**
 * A second runtime would take the first one's running turns for cut off, and do their work again. Process ids and
 * ports are reused and folders are copied, so only a runtime that answers for this very folder counts.
 */
export async function refuseSecondRuntime(dataDir: string): Promise<void> {
  const record = liveRecord(dataDir);
  const served = record && (await folderServedBy(record).catch(() => undefined));
  if (!served || resolveRealPath(served) !== resolveRealPath(dataDir)) return;
  throw new OstrelError('conflict', `This company is already running: process ${record.pid}, port ${record.port}.`);
}

function liveRecord(dataDir: string): LaunchRecord | undefined {
  try {
    const record = readRuntimeJson(readFileSync(runtimeJsonFile(dataDir), 'utf8'));
    return record && process.kill(record.pid, 0) ? record : undefined;
  } catch {
    return undefined;
  }
}

async function folderServedBy({ port, token }: LaunchRecord): Promise<string | undefined> {
  const response = await fetch(`http://127.0.0.1:${port}/rpc`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}` },
    body: JSON.stringify({ method: 'system.info' }),
    redirect: 'error',
    signal: AbortSignal.timeout(answerMs),
  });
  const reply: unknown = await response.json();
  const folder = isPlainObject(reply) && isPlainObject(reply.result) && reply.result.dataDir;
  return typeof folder === 'string' ? folder : undefined;
}
