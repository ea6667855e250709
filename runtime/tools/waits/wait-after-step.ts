import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { errorText, OstrelError, systemErrorCode } from '../../../common/errors.ts';
import { asObject, type JsonObject } from '../../../common/json.ts';
import { textPortion } from '../../../common/portion.ts';
import { isWords, type Message } from '../../../common/records/message.ts';
import { processAlive } from '../../../machine/processes/process-alive.ts';
import { thisSystem } from '../../../machine/processes/process-system.ts';
import { listProcesses } from '../../../machine/processes/process-tree.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import { verdictFor } from '../pipeline/pass-gate.ts';
import { msToAnswer, type ToolContext } from '../tool-context.ts';
import type { ToolDefinition } from '../tool-definition.ts';
import type { ToolCallResult } from '../tool-result.ts';
import { awaitCondition } from './await-condition.ts';
import type { WaitCondition, WaitResult } from './wait-condition.ts';
import type { WaitFor } from './wait-for.ts';

const maxReplyChars = 4000;
const gateVerdictRank = { open: 0, ask: 1, closed: 2 };

/** A line that the step wrote. */
export interface SentLine {
  chatId: string;
  seq: number;
}

type MakeCondition = (output: ToolCallResult, context: ToolContext) => WaitCondition;

/**
 * Called before the step, so that what the step itself causes counts as a change. The function it gives waits after
 * the step and tells how that went; a wait that fails does not turn the step into a failure.
 */
export async function waitAfterStep(wait: WaitFor, tool: ToolDefinition, args: JsonObject, before: ToolContext) {
  const makeCondition = wait.condition && (await prepare(wait.condition, tool, args, before));
  return async (output: ToolCallResult, context: ToolContext): Promise<string | undefined> => {
    if (!stepWentThrough(output)) return undefined;
    try {
      const condition = makeCondition?.(output, context);
      const timeoutMs = Math.min(wait.timeoutMs, msToAnswer(context));
      const result = await awaitCondition(condition, { timeoutMs, signal: context.signal });
      return waitedText(result, { condition: condition !== undefined });
    } catch (error) {
      return `The step ran; the wait after it ended early. ${errorText(error)}`;
    }
  };
}

async function prepare(
  { kind, value }: NonNullable<WaitFor['condition']>,
  { waitFor: actsOn }: ToolDefinition,
  args: JsonObject,
  before: ToolContext,
): Promise<MakeCondition> {
  if (kind === 'reply') {
    const seqBefore = before.services.chats.get(value)?.lastSeq ?? 0;
    return ({ structured }, context) =>
      replyTo(value ? [{ chatId: value, seq: seqBefore }] : (structured as { sent: SentLine[] }).sent, context);
  }
  if (kind === 'file' || kind === 'process') {
    const condition = await { file: fileChange, process: processEnd }[kind](value, before);
    return () => condition;
  }
  const surface = actsOn === 'phone' || (actsOn === 'page' && kind !== 'window') ? actsOn : 'screen';
  const watcher = before.services.tools.watcher(surface);
  if (!watcher) throw new OstrelError('unavailable', `Nothing ran. Nothing watches the ${surface} here.`);
  return (output, context) => watcher.probe({ kind, value }, { args, output }, context);
}

function stepWentThrough({ isError, structured }: ToolCallResult): boolean {
  const { held, done, total } = asObject(structured);
  return !isError && !held && !(Number(done) < Number(total));
}

/** "Waited 2.3 s: it came – Saved." */
export function waitedText({ met, afterMs, seen = '' }: WaitResult, { condition = true, more = '' } = {}): string {
  const outcome = met ? ': it came' : ': it did not come in time';
  const head = `Waited ${secondsText(afterMs)} s${condition ? outcome : ''}`;
  return seen.startsWith('\n') ? `${head}${more}.${seen}` : `${head}${seen && ` – ${seen}`}${more}.`;
}

function secondsText(ms: number): string {
  return String(Math.round(ms / 100) / 10);
}

// The conditions that the runtime can watch without a screen, page or phone.

async function fileChange(path: string, context: ToolContext): Promise<WaitCondition> {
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

async function processEnd(nameOrPid: string): Promise<WaitCondition> {
  const isPid = /^[1-9]\d*$/.test(nameOrPid);
  const runs = async () => (isPid ? processAlive(Number(nameOrPid)) : programRuns(nameOrPid));
  let hasRun = await runs().catch(() => false);
  return {
    everyMs: isPid ? 200 : 1000,
    async check() {
      const isRunning = await runs();
      hasRun ||= isRunning;
      if (isRunning) return undefined;
      // A misspelt name would else pass for work that is done.
      return hasRun ? `${nameOrPid} ended` : `${nameOrPid} does not run, and I never saw it run`;
    },
  };
}

/** The first answer to any of the lines, once it is written to its end. */
function replyTo(lines: readonly SentLine[], { services, agent, reader }: ToolContext): WaitCondition {
  const isAnswer = (line: Message) =>
    line.authorId !== agent.id && line.authorKind !== 'system' && isWords(line) && line.state !== 'streaming';
  return {
    everyMs: 250,
    check() {
      for (const { chatId, seq } of lines) {
        const reply = reader.lines(services.chats.messages(chatId, { afterSeq: seq })).find(isAnswer);
        if (!reply) continue;
        const rest = (left: number) =>
          `${left} characters are left out here; chat.read {"chatId": "${chatId}", "seq": ${reply.seq}} shows all of it`;
        const words = textPortion(reply.body, maxReplyChars, rest);
        return `[${chatId} #${reply.seq}] ${memberDisplayName(services, reply.authorId)}: "${words}"`;
      }
      return undefined;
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
