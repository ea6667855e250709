import { errorText, OstrelError } from '../../../common/errors.ts';
import { asObject, type JsonObject } from '../../../common/json.ts';
import { msToAnswer, type ToolContext } from '../tool-context.ts';
import type { ToolDefinition } from '../tool-definition.ts';
import type { ToolCallResult } from '../tool-result.ts';
import { awaitCondition } from './await-condition.ts';
import { fileChange, processEnd, replyIn } from './conditions.ts';
import type { WaitCondition, WaitResult } from './wait-condition.ts';
import type { WaitFor } from './wait-for.ts';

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
  { waitsOn }: ToolDefinition,
  args: JsonObject,
  before: ToolContext,
): Promise<MakeCondition> {
  if (kind === 'file' || kind === 'process' || kind === 'reply') {
    const condition = await { file: fileChange, process: processEnd, reply: replyIn }[kind](value, before);
    return () => condition;
  }
  const surface = waitsOn === 'phone' || (waitsOn === 'page' && kind !== 'window') ? waitsOn : 'screen';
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
