import type { JsonObject } from '../../../../common/json.ts';
import { asObject, asObjects, asText, tryParseJson } from '../../../../common/json.ts';
import { clipMiddle } from '../../../../common/text/cut-text.ts';
import { asLines } from '../../../../common/text/wording.ts';
import type { EngineEvent, ToolStart } from '../../contract/engine-event.ts';

export function isInsideScript(callId: string): boolean {
  return callId.startsWith('exec-');
}

/**
 * Most models reach the tools only from scripts, which Codex reports as raw response items alone.
 * A resumed or forked thread sends none: its scripts go unseen, and the calls inside them stand for themselves.
 */
export class TranscriptReader {
  /** The program that Codex could not start to run scripts; empty when it names none. */
  hostMissing?: string;
  hostFull = false;
  /** The open script calls, each with its output so far. */
  readonly #open = new Map<string, string>();

  constructor(
    private readonly emit: (event: EngineEvent) => void,
    private readonly isOfferedTool: (wireName: string) => boolean,
    private readonly managed: boolean,
  ) {}

  raw(item: JsonObject): void {
    const { type, name } = item;
    const callId = asText(item.call_id);
    if (type === 'custom_tool_call' && name === 'exec') this.#start(callId, name, { source: asText(item.input) });
    else if (type === 'function_call' && name === 'wait' && !this.isOfferedTool(name)) {
      this.#start(callId, name, asObject(tryParseJson(asText(item.arguments))));
    } else if (asText(type).endsWith('_output') && this.#open.has(callId))
      this.#output(callId, outputText(item.output));
  }

  nested(callId: string): Pick<ToolStart, 'nested' | 'parent'> {
    const parent = [...this.#open.keys()].at(-1);
    return parent && isInsideScript(callId) ? { nested: true, parent } : {};
  }

  flush(): void {
    for (const callId of this.#open.keys()) this.#end(callId, false, 'ended with the turn');
  }

  #start(callId: string, name: string, args: JsonObject): void {
    this.#open.set(callId, '');
    this.emit({ type: 'tool_start', callId, name, args, own: true, ...(this.managed && { managed: true }) });
  }

  #output(callId: string, text: string): void {
    this.#open.set(callId, asLines([this.#open.get(callId), text]));
    // Only the start of an output is Codex's own: what follows is whatever the script printed.
    const missing = /^failed to spawn code-mode host(?: (.+?): )?/.exec(text);
    const isFull = text.startsWith('code-mode host has too many active cells');
    if (missing) this.hostMissing = missing[1] ?? '';
    this.hostFull ||= isFull;
    const status = /^Script (completed|running|failed|terminated)/.exec(text)?.[1];
    if (status) this.#end(callId, status !== 'failed', status);
    else if (missing || isFull || /^(aborted|failed|unsupported)/.test(text)) this.#end(callId, false, 'failed');
  }

  #end(callId: string, ok: boolean, summary: string): void {
    const output = clipMiddle(this.#open.get(callId) ?? '') || undefined;
    this.#open.delete(callId);
    this.emit({ type: 'tool_end', callId, ok, summary, output });
  }
}

function outputText(output: unknown): string {
  return asText(output) || asLines(asObjects(output).map(({ text }) => asText(text).trimEnd()));
}
