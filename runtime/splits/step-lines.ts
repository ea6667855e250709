import { asText, trimmed } from '../../common/json.ts';
import type { Run, RunItem } from '../../common/records/run.ts';
import { brief, firstLine } from '../../common/text/cut-text.ts';
import { isNativeShellCall } from '../engines/window/native-shell-calls.ts';
import type { Services } from '../services.ts';

const summaryChars = 200;
const lineChars = 240;
const digestChars = 1800;

/**
 * What a part did on the way, masked: a line for each of its tool calls, thoughts and remarks. Of many, the newest that
 * fit, with a word about those before them.
 */
export function stepDigest(services: Pick<Services, 'runs' | 'secrets'>, runs: readonly Run[], budget: number): string {
  const room = Math.min(budget, digestChars);
  const steps = runs.flatMap((run) => stepsOf(services.runs.items(run.id, { brief: true }), run.engine));
  const marker = (left: number) => `- … ${left} earlier steps (agents.split_results {steps})`;
  const lines: string[] = [];
  let length = -1;
  let shown = 0;
  for (const [left, step] of [...steps.entries()].reverse()) {
    const line = `- ${brief(services.secrets.redact(step), lineChars)}`;
    length += 1 + line.length;
    if (length > room) return shown > 0 ? [marker(steps.length - shown), ...lines.slice(-shown)].join('\n') : '';
    lines.unshift(line);
    if (marker(left).length + 1 + length <= room) shown = lines.length;
  }
  return lines.join('\n');
}

/** The calls whose result says that they failed. */
export function failedCalls(items: readonly RunItem[]): ReadonlySet<string> {
  const results = items.filter(({ kind, data }) => kind === 'tool_result' && data.ok === false);
  return new Set(results.map(({ data }) => asText(data.callId)));
}

export function callLine(call: RunItem, failed: ReadonlySet<string>, engine?: string): string {
  const summary = brief(callSummary(call, engine), summaryChars);
  const { name, data } = call;
  return `${name || 'a tool'}${summary && `: ${summary}`}${failed.has(asText(data.callId)) ? ' (failed)' : ''}`;
}

/** A command in a native shell is not quoted: it may hold what the vault does not know. */
export function callSummary({ name = '', data }: RunItem, engine?: string): string {
  if (isNativeShellCall({ name, managed: data.managed === true }, engine)) return '';
  return trimmed(data.summary) || trimmed(data.title);
}

function stepsOf(items: readonly RunItem[], engine: string | undefined): string[] {
  const failed = failedCalls(items);
  return items.map((item) => stepOf(item, failed, engine)).filter(Boolean);
}

function stepOf(item: RunItem, failed: ReadonlySet<string>, engine?: string): string {
  const { kind, data } = item;
  if (kind === 'tool_call') return callLine(item, failed, engine);
  if (kind === 'reasoning' && data.live !== true) return firstLine(asText(data.summary).trim());
  return kind === 'note' && data.commentary === true ? firstLine(asText(data.text).trim()) : '';
}
