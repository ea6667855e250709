import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { errorResult, type ToolCallResult } from '../../tools/tool-result.ts';
import { wireName } from '../../tools/wire-names.ts';
import type { EngineRequest, InputItem, TraceCall } from '../contract/engine-request.ts';

/** A tool's name as model APIs allow it: "chat.list" is "chat__list". */
export function wireToolName(name: string): string {
  return wireName(name)
    .replace(/[^\w-]/g, '_')
    .slice(0, 64);
}

/** Finds the tool of a turn that a model means. */
export class WireToolNames {
  readonly #ours: Map<string, string>;

  constructor(tools: readonly { name: string }[]) {
    const plain = tools.map(({ name }) => [name, name] as const);
    this.#ours = new Map([...plain, ...tools.map(({ name }) => [wireToolName(name), name] as const)]);
  }

  ours(spelled: string): string | undefined {
    return this.#ours.get(spelled);
  }

  /** The same for a call. Who has `tools.call` may call every tool, and does not always take the detour. */
  called(spelled: string): string | undefined {
    return this.ours(spelled) ?? (this.#ours.has('tools.call') ? spelled.replaceAll('__', '.') : undefined);
  }
}

export interface InlineImage {
  mime: string;
  dataBase64: string;
}

export function toolResultText({ content }: ToolCallResult, max = 200_000): string {
  const line = (part: ToolCallResult['content'][number]) => {
    if (part.type === 'text') return part.text;
    return shownMime(part.mime) ? `[image ${part.mime}]` : `[image ${part.mime}: not shown, models take no such kind]`;
  };
  const text = content.map(line).join('\n');
  return text.length > max ? `${firstChars(text, max)}\n[truncated]` : text;
}

/** Connected apps answer with pictures of any kind, and models refuse a request that holds another than these. */
export function toolResultImages({ content }: ToolCallResult): InlineImage[] {
  return content.flatMap((part) => {
    const mime = part.type === 'image' && shownMime(part.mime);
    return mime ? { mime, dataBase64: part.dataBase64 } : [];
  });
}

function shownMime(given: string): string | undefined {
  const mime = given.replace('image/jpg', 'image/jpeg');
  return /^image\/(?:jpeg|png|gif|webp)$/.test(mime) ? mime : undefined;
}

/** A call that throws goes back to the model as an error, and the turn goes on. */
export async function safeToolCall(
  callTool: EngineRequest['callTool'],
  name: string,
  args: JsonObject,
  id: string,
): Promise<ToolCallResult> {
  try {
    return await callTool(name, args, id);
  } catch (thrown) {
    return errorResult(firstChars(asText(asObject(thrown).message), 500) || 'The tool failed.');
  }
}

export function hasTraceCalls(trace: EngineRequest['trace']): trace is { calls: TraceCall[] } {
  return trace !== undefined && trace.calls.length > 0;
}

/** The id of an earlier tool call that is handed to a model as if it had made it. */
export function traceCallId(runId: string, n: number): string {
  return `sc_${runId.replace(/[^\w-]/g, '').slice(-24) || 'turn'}_${n}`;
}

/** For an engine that cannot take the calls as calls. */
export function traceAsText(calls: readonly TraceCall[]): InputItem {
  const block = ({ tool, args, output }: TraceCall) =>
    `<tool_call name="${tool}" args='${JSON.stringify(args)}'>\n<tool_output>\n${output}\n</tool_output>\n</tool_call>`;
  return { type: 'text', text: calls.map(block).join('\n') };
}
