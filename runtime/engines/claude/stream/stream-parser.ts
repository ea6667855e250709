import { asNumber, asObject, asObjects, asText, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import type { Masker } from '../../../../common/redaction/mask-strings.ts';
import { clipMiddle, firstChars } from '../../../../common/text/cut-text.ts';
import type { Clock } from '../../../../common/time/clock.ts';
import { claudeLimitInfo } from '../../../models/accounts/usage/claude-usage.ts';
import type { EngineEvent, ToolEnd } from '../../contract/engine-event.ts';
import { mcpToolPrefix } from '../command-line.ts';
import { shownByOwn } from '../permissions/step-facts.ts';
import { addUsage, allInputTokens, takeResult } from './take-result.ts';
import { emptyTurnState } from './turn-state.ts';

/** Turns the output lines of one turn into events and a state. What it does not understand, it passes over. */
export class ClaudeStreamParser {
  readonly state = emptyTurnState();
  readonly #thinking: Thinking;
  readonly #texts = new Set<string>();
  readonly #quietTasks = new Set<string>();
  readonly #taskNames = new Map<string, string>();
  #streamed = false;
  #commented = false;
  /** What parts the next text from the one that is on show. */
  #gap = '';
  /** The connection broke within the last text, and the next one goes on in the middle of it. */
  #isCut = false;

  constructor(
    private readonly emit: (event: EngineEvent) => void,
    private readonly clock: Pick<Clock, 'now'>,
    private readonly mask: Masker = (text) => text,
  ) {
    this.#thinking = new Thinking(emit);
  }

  push(value: unknown): void {
    const line = asObject(value);
    // The other lines are a sub-agent's.
    const isMain = !asText(line.parent_tool_use_id);
    if (line.type === 'system') this.#system(line, isMain);
    else if (line.type === 'stream_event' && isMain) {
      this.#stream(asObject(line.event));
      if ((asNumber(asObject(line.abandoned_blocks).from_block_index) ?? 0) > 0) this.#cutOff();
    } else if (line.type === 'assistant') this.#assistant(line, isMain);
    else if (line.type === 'rate_limit_event') this.#limit(line);
    else if (line.type === 'user') {
      for (const block of asObjects(asObject(line.message).content))
        if (block.type === 'tool_result') this.emit(toolResultEvent(block, this.mask));
    } else if (line.type === 'result') {
      const { contextTokens, modelCalls } = this.state;
      this.emit({ type: 'usage', ...takeResult(this.state, line), contextTokens, modelCalls });
    }
  }

  /** What came after the last tool use. */
  answer(): string {
    const { answer, finalText = '', isError, text } = this.state;
    return answer.join('\n\n').trim() || (!isError && finalText.trim()) || (this.#commented ? '' : text.trim());
  }

  contextWindow(model: string): number | undefined {
    const windows = [...this.state.contextWindows];
    const variant = windows.find(([name]) => name.startsWith(`${model}-`) || name.startsWith(`${model}[`));
    return this.state.contextWindows.get(model) ?? (windows.length === 1 ? windows[0] : variant)?.[1];
  }

  #system(line: JsonObject, isMain: boolean): void {
    const { state } = this;
    if (line.subtype === 'init') {
      state.sessionId = asText(line.session_id) || state.sessionId;
      state.version = asText(line.claude_code_version) || state.version;
    } else if (line.subtype === 'compact_boundary' && isMain) {
      const { pre_tokens, post_tokens, duration_ms } = asObject(line.compact_metadata);
      state.compacted = true;
      this.emit({
        type: 'compacted',
        before: asNumber(pre_tokens),
        after: asNumber(post_tokens),
        ms: asNumber(duration_ms),
      });
    }
    if (typeof line.task_id === 'string') this.#task(line, line.task_id);
  }

  #task(line: JsonObject, id: string): void {
    const { background } = this.state;
    const starts = line.subtype === 'task_started';
    const patch = line.subtype === 'task_updated' ? asObject(line.patch) : {};
    if (starts) this.#taskNames.set(id, firstChars(this.mask(asText(line.description)), 200));
    if (starts && (line.ambient === true || line.awaited === true)) this.#quietTasks.add(id);
    if ((starts ? line : patch).is_backgrounded === true) {
      if (this.#quietTasks.has(id) || background.has(id)) return;
      background.set(id, this.#taskNames.get(id) || 'A command');
      this.emit({ type: 'background', id, running: true });
    } else if (line.subtype === 'task_notification' || patch.is_backgrounded === false) {
      if (background.delete(id)) this.emit({ type: 'background', id, running: false });
    }
  }

  #stream(event: JsonObject): void {
    const { state } = this;
    const delta = asObject(event.delta);
    this.#thinking.stream(event);
    if (event.type === 'message_start') {
      const { model, usage } = asObject(event.message);
      state.modelCalls++;
      state.requestModel = asText(model) || undefined;
      if (isPlainObject(usage)) {
        state.contextTokens = allInputTokens(usage);
        state.spent = addUsage(state.spent, { ...usage, output_tokens: 0 });
      }
    } else if (event.type === 'message_delta' && isPlainObject(event.usage)) {
      // It repeats the input that the start has told.
      state.spent = addUsage(state.spent, { output_tokens: event.usage.output_tokens });
      this.emit({ type: 'spent', usage: state.spent });
    } else if (delta.type === 'text_delta') {
      this.#streamed = true;
      state.text += asText(delta.text);
      this.#show(asText(delta.text));
    }
  }

  #assistant(line: JsonObject, isMain: boolean): void {
    const { state } = this;
    const { id, content } = asObject(line.message);
    const narrations = Array.isArray(line.narration_block_indexes) ? line.narration_block_indexes : [];
    const error = isMain ? asText(line.error) : '';
    if (error) state.assistantError = firstChars(error, 80);
    for (const [index, block] of asObjects(content).entries()) {
      if (block.type === 'tool_use') this.#toolUse(block, asText(line.parent_tool_use_id));
      // The text of a failed message is Claude Code's report of the failure: the agent did not say it.
      if (!isMain || error) continue;
      if (block.type === 'thinking') this.#thinking.whole(asText(id), block, index, narrations.includes(index));
      else if (block.type === 'text') this.#text(asText(id), asText(block.text));
    }
    if (isMain && this.#streamed && state.text && !state.text.endsWith('\n\n')) state.text += '\n\n';
  }

  #text(messageId: string, text: string): void {
    const { state } = this;
    if (!text.trim() || !addNew(this.#texts, `${messageId}\n${text}`)) return;
    state.answer.push((this.#isCut ? (state.answer.pop() ?? '') : '') + text);
    this.#isCut = false;
    if (!this.#streamed) {
      state.text += state.text ? `\n\n${text}` : text;
      this.#show(text);
    }
    this.#gap = '\n\n';
  }

  #cutOff(): void {
    this.#isCut = true;
    this.#gap = '';
    this.state.text = this.state.text.replace(/\n\n$/, '');
  }

  #show(text: string): void {
    this.emit({ type: 'text', delta: this.#gap + text });
    this.#gap = '';
  }

  #toolUse(block: JsonObject, parent: string): void {
    if (!parent && this.state.answer.splice(0).length > 0) {
      this.#commented = true;
      this.#gap = '';
    }
    if (!parent) this.#isCut = false;
    for (const event of toolUseEvents(block, this.mask, parent)) this.emit(event);
  }

  #limit(line: JsonObject): void {
    const { rejected, resetsAt, limits } = claudeLimitInfo(line, this.clock.now());
    // A plan that goes on with extra usage reports its window as rejected, though the request was answered.
    if (rejected && !limits?.overageUntil) Object.assign(this.state, { rejected, resetsAt });
    if (!limits) return;
    this.state.limits = limits;
    this.emit({ type: 'limits', limits });
  }
}

/** Reports each thought once, whether it streams or comes whole. */
class Thinking {
  readonly #open = new Map<number, { id: string; signature: string }>();
  /** The ids of the messages whose thinking streamed; "*" stands for one without an id. */
  readonly #streamed = new Set<string>();
  readonly #taken = new Set<string>();
  readonly #narrated = new Set<string>();
  #messageId = '';

  constructor(private readonly emit: (event: EngineEvent) => void) {}

  stream(event: JsonObject): void {
    const index = asNumber(event.index) ?? 0;
    const open = this.#open.get(index);
    const [block, delta] = [asObject(event.content_block), asObject(event.delta)];
    if (event.type === 'message_start') {
      this.#messageId = asText(asObject(event.message).id);
      this.#open.clear();
    } else if (event.type === 'content_block_start' && block.type === 'thinking') {
      this.#open.set(index, { id: `${this.#messageId || 'm'}:${index}`, signature: asText(block.signature) });
    } else if (delta.type === 'thinking_delta' && asText(delta.thinking)) {
      this.#streamed.add(this.#messageId || '*');
      this.emit({ type: 'reasoning', delta: asText(delta.thinking), id: open?.id });
    } else if (delta.type === 'signature_delta' && open) open.signature += asText(delta.signature);
    else if (event.type === 'content_block_stop' && open) {
      this.#open.delete(index);
      this.emit({ type: 'reasoning_end', id: open.id, signature: open.signature || undefined });
    }
  }

  whole(messageId: string, block: JsonObject, index: number, isNarration: boolean): void {
    const [text, signature] = [asText(block.thinking), asText(block.signature) || undefined];
    if (isNarration && addNew(this.#narrated, `${messageId}\n${signature ?? index}`)) this.emit({ type: 'narration' });
    if (!text.trim() || this.#streamed.has(messageId) || this.#streamed.has('*')) return;
    if (!addNew(this.#taken, `${messageId}\n${text}`)) return;
    const id = `${messageId || 'm'}:t${this.#taken.size}:${index}`;
    this.emit({ type: 'reasoning', delta: text, id });
    this.emit({ type: 'reasoning_end', id, signature });
  }
}

/** Says whether the set did not hold the key yet. */
function addNew(set: Set<string>, key: string): boolean {
  return set.size < set.add(key).size;
}

/** `parent` is the call that started the sub-agent whose call this is. */
export function toolUseEvents({ id, name: spelled, input }: JsonObject, mask: Masker, parent = ''): EngineEvent[] {
  const name = asText(spelled) || 'tool';
  const call = { type: 'tool_start', callId: asText(id), args: asObject(input), ...(parent && { parent }) } as const;
  if (name.startsWith(mcpToolPrefix)) {
    return [{ ...call, name: name.slice(mcpToolPrefix.length).replaceAll('__', '.'), own: false }];
  }
  const isCommand = name === 'Bash' && isPlainObject(input);
  const note = isCommand ? `running ${firstChars(mask(asText(input.command)), 60)}` : `using ${name}`;
  return [
    { ...call, name, own: true, shows: shownByOwn.get(name) },
    { type: 'status', note },
  ];
}

export function toolResultEvent({ tool_use_id, content, is_error }: JsonObject, mask: Masker): ToolEnd {
  const output = Array.isArray(content)
    ? content.map((item) => asText(asObject(item).text)).join('\n')
    : asText(content);
  return {
    type: 'tool_end',
    callId: asText(tool_use_id),
    ok: is_error !== true,
    summary: firstChars(mask(output), 120),
    ...(output && { output: clipMiddle(output) }),
  };
}
