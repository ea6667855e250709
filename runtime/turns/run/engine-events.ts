import { dropUndefined } from '../../../common/columns.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Effort } from '../../../common/models/effort-levels.ts';
import { accountServes } from '../../../common/records/catalog-model.ts';
import { maskStrings } from '../../../common/redaction/mask-strings.ts';
import { brief } from '../../../common/text/cut-text.ts';
import type { EngineEvent, ToolEnd, ToolStart, UsageEvent } from '../../engines/contract/engine-event.ts';
import type { Services } from '../../services.ts';
import type { Stays } from '../answer/stays-beside.ts';
import { settleAnswered } from '../end/settle-lines.ts';
import { updateNote } from '../journal/run-service.ts';
import { maxOutputChars, scrubbedPreview } from '../journal/scrubbed-preview.ts';
import { turnRouteOf } from '../route/turn-route.ts';
import type { Turn } from './turn.ts';

const maxNoteChars = 4000;
const maxStatusChars = 140;

/** Carries what an engine reports in one attempt into the journal, the chats and the turn's status. */
export class EngineEvents {
  /** The largest counts and the last cost so far. */
  usage?: Omit<UsageEvent, 'type'>;
  toolCalls = 0;
  readonly #ownCalls = new Map<string, { itemId: string; name: string }>();
  readonly #thoughts = new Map<string, { itemId: string; text: string }>();

  constructor(
    private readonly services: Services,
    private readonly turn: Turn,
  ) {}

  onEvent(event: EngineEvent): void {
    const { services, turn } = this;
    if (event.type === 'text') {
      turn.blocks.text(event.delta);
      turn.draft.append(event.delta);
    } else if (event.type === 'answered') turn.steering.noteAnswered();
    else if (event.type === 'commentary') {
      this.#commentary(event.text, event.stays);
      if (event.answered) settleAnswered(services, turn);
    } else if (event.type === 'narration') turn.blocks.unseen();
    else if (event.type === 'reasoning') this.#think(event.id ?? '', event.delta);
    else if (event.type === 'reasoning_end') this.#endThought(event.id ?? '', event.text, event.signature);
    else if (event.type === 'plan')
      services.runs.item(turn.runId, { kind: 'plan', data: { steps: this.#masked(event.steps) } });
    else if (event.type === 'tool_start') this.#toolStart(event);
    else if (event.type === 'tool_end') this.#toolEnd(event);
    else if (event.type === 'background') turn.calls[event.running ? 'open' : 'close'](`job:${event.id}`);
    else if (event.type === 'usage') this.#count(event);
    else if (event.type === 'status' && this.#ownCalls.size === 0) this.#status(event.note);
    else if (event.type === 'compacted') turn.note({ compacted: 'engine', before: event.before, after: event.after });
    else if (event.type === 'model') this.#follow(event.model, event.effort);
  }

  /** Own calls that never ended may or may not have had their effect. */
  end(): void {
    for (const id of this.#thoughts.keys()) this.#endThought(id);
    for (const { itemId } of this.#ownCalls.values())
      this.services.runs.updateItem(itemId, { effectStatus: 'unknown' });
  }

  /** The engine has switched its model by itself. */
  #follow(model: string, effort: Effort): void {
    const { services, turn } = this;
    const { account, modelId } = turn.route;
    const entry = services.catalog.list().find((known) => known.model === model && accountServes(account, known));
    turn.switchTo(turnRouteOf(services, { ...turn.route, modelId: entry?.id ?? modelId, effort }));
  }

  #commentary(text: string, stays: Stays): void {
    const { turn } = this;
    const data = { text: this.#scrub(text, stays ? maxOutputChars : maxNoteChars), commentary: true, stays };
    const item = turn.note(dropUndefined(data), updateNote);
    turn.blocks.segment(text, false, item.id);
    turn.draft.setAside(text, stays);
    this.#status(text);
  }

  #think(id: string, delta: string): void {
    const start = () =>
      this.services.runs.item(this.turn.runId, { kind: 'reasoning', data: { summary: '', live: true } }).id;
    const { itemId, text } = this.#thoughts.get(id) ?? { itemId: start(), text: '' };
    this.#thoughts.set(id, { itemId, text: text + delta });
  }

  #endThought(id: string, whole?: string, signature?: string): void {
    if (whole || signature) this.#think(id, '');
    const thought = this.#thoughts.get(id);
    if (!thought) return;
    this.#thoughts.delete(id);
    const { services, turn } = this;
    const text = whole || thought.text;
    const summary = this.#scrub(text, maxOutputChars);
    // A rebuilt session can take a thought back only unchanged, and only on the account that had it.
    const isReplayable = signature && summary === text && services.engines.get(turn.route.engine).caps.rebuild;
    const signed = isReplayable && { signature, accountId: turn.route.accountId, model: turn.route.model };
    services.runs.updateItem(thought.itemId, { data: { summary, live: false, ...signed } });
  }

  #toolStart(event: ToolStart): void {
    const { type: _, name, args, ...call } = event;
    const { services, turn } = this;
    // Some engines neither name a thought nor say that it ended.
    this.#endThought('');
    const begun = this.#ownCalls.get(call.callId);
    if (!begun) this.toolCalls++;
    turn.calls.open(call.callId);
    this.#status(call.title ?? name);
    if (!call.own) return;
    const data = { ...call, ...this.#masked({ args, title: call.title }) };
    // An engine announces a call again once it knows more of its arguments.
    if (begun) {
      services.runs.updateItem(begun.itemId, { data });
      return;
    }
    const item = services.runs.item(turn.runId, { kind: 'tool_call', name, data, effectStatus: 'pending' });
    this.#ownCalls.set(call.callId, { itemId: item.id, name });
  }

  #toolEnd(event: ToolEnd): void {
    const { callId, ok, summary, output } = event;
    const { services, turn } = this;
    turn.calls.close(callId);
    if (!turn.calls.any) turn.show({ note: undefined });
    const call = this.#ownCalls.get(callId);
    if (!call) return;
    this.#ownCalls.delete(callId);
    services.db.tx(() => {
      services.runs.updateItem(call.itemId, { effectStatus: ok ? 'confirmed' : 'failed' });
      const data: JsonObject = dropUndefined({ callId, ok, own: true, ...this.#masked({ summary, output }) });
      services.runs.item(turn.runId, { kind: 'tool_result', name: call.name, data });
    });
  }

  #count({ type: _, ...usage }: UsageEvent): void {
    this.usage = {
      ...this.usage,
      ...dropUndefined(usage),
      inputTokens: Math.max(usage.inputTokens, this.usage?.inputTokens ?? 0),
      outputTokens: Math.max(usage.outputTokens, this.usage?.outputTokens ?? 0),
    };
  }

  #status(text: string): void {
    this.turn.show({ note: brief(this.#scrub(text, maxNoteChars), maxStatusChars) });
  }

  #masked<T>(value: T): T {
    return maskStrings(value, (text) => this.#scrub(text, maxOutputChars));
  }

  #scrub(text: string, max: number): string {
    return scrubbedPreview(this.services.secrets, text, max);
  }
}
