import { dropUndefined } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asNumber, asObject, asObjects, asText, isGiven } from '../../../../common/json.ts';
import { extensionOfType } from '../../../../common/media/mime-type.ts';
import type { Masker } from '../../../../common/redaction/mask-strings.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { EngineEvent } from '../../contract/engine-event.ts';
import type { EngineResult } from '../../contract/engine-request.ts';
import { callCommand, callPaths, hubToolName } from './tool-calls.ts';

const ownToolNames = new Map([
  ['execute', 'shell'],
  ['edit', 'edit_file'],
  ['delete', 'delete_file'],
  ['move', 'move_file'],
  ['read', 'read_file'],
  ['search', 'search'],
  ['fetch', 'web_fetch'],
  ['think', 'think'],
  ['switch_mode', 'switch_mode'],
]);
const fileKinds = ['edit', 'delete', 'move', 'read'];
const maxImages = 20;

/** Turns the session updates of one turn into events, and gathers its answer. */
export class TurnUpdates {
  /** The runtime's tools that the agent was allowed to call, by call id. */
  readonly hubCalls = new Map<string, string>();
  contextTokens?: number;
  ranCommand = false;
  #contextWindow?: number;
  #text = '';
  /** Where the text since the last call begins. */
  #stepStart = 0;
  #toolSinceText = false;
  readonly #files: NonNullable<EngineResult['files']> = [];
  /** What is known of each call that has started; nothing once it has ended. */
  readonly #calls = new Map<string, JsonObject | undefined>();

  constructor(
    private readonly emit: (event: EngineEvent) => void,
    private readonly mask: Masker = (text) => text,
  ) {}

  get result(): Pick<EngineResult, 'text' | 'contextTokens' | 'contextWindow' | 'files'> {
    return dropUndefined({
      text: this.#text.trim(),
      contextTokens: this.contextTokens,
      contextWindow: this.#contextWindow,
      files: this.#files.length > 0 ? this.#files : undefined,
    });
  }

  get hasActed(): boolean {
    return this.#calls.size > 0;
  }

  /** A question about a call need only name what is new since its start. */
  described(call: JsonObject): JsonObject {
    const given = Object.entries(call).filter(([, value]) => isGiven(value));
    return { ...this.#calls.get(asText(call.toolCallId)), ...Object.fromEntries(given) };
  }

  take(update: JsonObject): void {
    const content = asObject(update.content);
    const text = content.type === 'text' ? asText(content.text) : '';
    switch (update.sessionUpdate) {
      case 'agent_message_chunk':
        // Gemini CLI starts an answer over when its stream broke.
        if (asObject(update._meta).reset === true) this.#startOver();
        if (text) this.#say(text);
        else if (content.type === 'image') this.#keepImage(content);
        break;
      case 'agent_thought_chunk':
        if (text) this.emit({ type: 'reasoning', delta: text });
        break;
      case 'tool_call':
      case 'tool_call_update':
        this.#toolUpdate(update);
        break;
      case 'plan':
        this.emit({
          type: 'plan',
          steps: asObjects(update.entries)
            .slice(0, 50)
            .map((entry) => planStep(entry, this.mask)),
        });
        break;
      case 'usage_update':
        this.#usageUpdate(asNumber(update.size), asNumber(update.used));
    }
  }

  #say(text: string): void {
    const delta = this.#toolSinceText && this.#text ? `\n\n${text.replace(/^\n+/, '')}` : text;
    this.#toolSinceText = false;
    this.#text += delta;
    this.emit({ type: 'text', delta });
  }

  #startOver(): void {
    this.#text = this.#text.slice(0, this.#stepStart);
    this.#toolSinceText = true;
  }

  #keepImage({ data, mimeType }: JsonObject): void {
    if (!asText(data) || this.#files.length >= maxImages) return;
    const mime = asText(mimeType) || 'image/png';
    const name = `agent-image-${this.#files.length + 1}.${extensionOfType(mime) ?? 'png'}`;
    this.#files.push({ name, mime, dataBase64: asText(data) });
  }

  #usageUpdate(size: number | undefined, used: number | undefined): void {
    this.#contextWindow = size ?? this.#contextWindow;
    if (used === undefined) return;
    this.contextTokens = used;
    this.emit({ type: 'usage', inputTokens: 0, outputTokens: 0, contextTokens: used });
  }

  #toolUpdate(update: JsonObject): void {
    const callId = asText(update.toolCallId);
    if (!callId) return;
    if (!this.#calls.has(callId)) this.#start(callId, update);
    else if (!this.#calls.get(callId)) return;
    const { status } = update;
    const ended = status === 'completed' || status === 'failed';
    this.#calls.set(callId, ended ? undefined : this.described(update));
    if (ended)
      this.emit({ type: 'tool_end', callId, ok: status === 'completed', summary: endSummary(update, this.mask) });
  }

  #start(callId: string, call: JsonObject): void {
    this.#toolSinceText = true;
    this.#stepStart = this.#text.length;
    const input = asObject(call.rawInput);
    const hubTool = hubToolName(call) ?? this.hubCalls.get(callId);
    if (hubTool) {
      this.emit({ type: 'tool_start', callId, name: hubTool, args: input, own: false });
      return;
    }

    const [kind, title] = [asText(call.kind), this.mask(asText(call.title))];
    this.ranCommand ||= kind === 'execute';
    const name = ownToolNames.get(kind) ?? (firstChars(title, 60) || 'tool');
    const paths = fileKinds.includes(kind) ? callPaths(call).slice(0, 50) : undefined;
    const args: JsonObject = dropUndefined({ command: callCommand(call), ...input, paths });
    const about = {
      ...(kind === 'fetch' && { shows: 'outside' as const }),
      ...(title && { title: firstChars(title, 120) }),
    };
    this.emit({ type: 'tool_start', callId, name, args, own: true, ...about });
    if (kind === 'execute' && title) this.emit({ type: 'status', note: `running ${firstChars(title, 60)}` });
  }
}

function planStep({ content, status }: JsonObject, mask: Masker) {
  const text = firstChars(mask(asText(content)), 300);
  return { text, status: status === 'completed' ? 'done' : status === 'in_progress' ? 'active' : 'pending' } as const;
}

function endSummary({ content, status }: JsonObject, mask: Masker): string {
  const parts = asObjects(content);
  const text = parts.map((part) => asText(asObject(part.content).text)).find(Boolean);
  const diff = parts.find(({ type }) => type === 'diff');
  return text ? firstChars(mask(text), 120) : diff ? `changed ${asText(diff.path)}` : asText(status);
}
