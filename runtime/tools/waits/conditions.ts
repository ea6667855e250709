// The conditions that the runtime can watch without a screen, page or phone.
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { OstrelError, systemErrorCode } from '../../../common/errors.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { processAlive } from '../../../machine/processes/process-alive.ts';
import { thisSystem } from '../../../machine/processes/process-system.ts';
import { listProcesses } from '../../../machine/processes/process-tree.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import { verdictFor } from '../pipeline/pass-gate.ts';
import type { ToolContext } from '../tool-context.ts';
import type { WaitCondition } from './wait-condition.ts';

const gateVerdictRank = { open: 0, ask: 1, closed: 2 };

export async function fileChange(path: string, context: ToolContext): Promise<WaitCondition> {
  const rank = () => gateVerdictRank[verdictFor(context, { capability: 'read', path })];
  const rankBefore = rank();
  const before = await fileStatus(path);
  return {
    everyMs: 200,
    async check() {
      if (rank() > rankBefore) {
        throw new OstrelError('forbidden', `Waiting for ${path} stopped: reading it is no longer open.`);
      }
      const now = await fileStatus(path);
      if (now === before || now === 'absent') return undefined;
      return `${path} ${before === 'absent' ? 'appeared' : 'changed'}`;
    },
  };
}

export function processEnd(nameOrPid: string): WaitCondition {
  const isPid = /^[1-9]\d*$/.test(nameOrPid);
  const runs = () => (isPid ? processAlive(Number(nameOrPid)) : programRuns(nameOrPid));
  return { everyMs: isPid ? 200 : 1000, check: async () => ((await runs()) ? undefined : `${nameOrPid} ended`) };
}

export function replyIn(chatId: string, { services, agent, reader }: ToolContext): WaitCondition {
  const seqBefore = services.chats.get(chatId)?.lastSeq ?? 0;
  return {
    everyMs: 250,
    check() {
      const reply = reader
        .lines(services.chats.messages(chatId, { afterSeq: seqBefore }))
        .find(({ authorId, authorKind }) => authorId !== agent.id && authorKind !== 'system');
      return reply && `${memberDisplayName(services, reply.authorId)}: "${brief(reply.body, 500)}"`;
    },
  };
}

async function fileStatus(path: string): Promise<string> {
  try {
    const { ino, size, mtimeMs } = await stat(path);
    return [ino, size, mtimeMs].join();
  } catch (error) {
    const code = systemErrorCode(error);
    if (code === 'ENOENT' || code === 'ENOTDIR') return 'absent';
    throw error;
  }
}

async function programRuns(name: string): Promise<boolean> {
  const running = await listProcesses(thisSystem);
  if (running.length === 0) throw new OstrelError('unavailable', 'The running processes could not be listed.');
  // Linux cuts process names at 15 characters.
  const key = (text: string) =>
    basename(text)
      .toLowerCase()
      .replace(/\.exe$/, '')
      .slice(0, 15);
  return running.some((entry) => key(entry.name) === key(name));
}
