import { asText, trimmed } from '../../common/json.ts';
import type { Run, RunItem } from '../../common/records/run.ts';
import { brief, firstLine } from '../../common/text/cut-text.ts';
import { isNativeShellCall } from '../engines/window/native-shell-calls.ts';
import type { Services } from '../services.ts';

const summaryChars = 200;
const lineChars = 240;
const digestChars = 1800;

/** What a part did on the way, masked: a line for each of its tool calls, thoughts and remarks. */
export function stepLines({ runs, secrets }: Pick<Services, 'runs' | 'secrets'>, run: Run): string[] {
  const items = runs.items(run.id);
  const failed = failedCalls(items);
  return items.flatMap((item) => {
    const line = brief(secrets.redact(stepOf(item, failed, run.engine)), lineChars);
    return line ? `- ${line}` : [];
  });
}

/** The newest of these lines that fit, with a word about those before them. */
export function stepDigest(lines: readonly string[], budget: number): string {
  const room = Math.min(budget, digestChars);
  if (lines.join('\n').length <= room) return lines.join('\n');
  for (let left = 1; left < lines.length; left++) {
    const marker = `- … ${left} earlier steps (agents.split_results {steps})`;
    const digest = [marker, ...lines.slice(left)].join('\n');
    if (digest.length <= room) return digest;
  }
  return '';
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

function stepOf(item: RunItem, failed: ReadonlySet<string>, engine?: string): string {
  const { kind, data } = item;
  if (kind === 'tool_call') return callLine(item, failed, engine);
  if (kind === 'reasoning' && data.live !== true) return firstLine(asText(data.summary).trim());
  return kind === 'note' && data.commentary === true ? firstLine(asText(data.text).trim()) : '';
}
