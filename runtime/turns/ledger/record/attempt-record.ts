import { asText } from '../../../../common/json.ts';
import type { RunItem } from '../../../../common/records/run.ts';
import { withoutSecrets } from '../../../../common/redaction/mask-strings.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { EngineEvent } from '../../../engines/contract/engine-event.ts';
import type { EngineResult, Keepsake } from '../../../engines/contract/engine-request.ts';
import { tokensForChars } from '../../../engines/shared/tokens-for-chars.ts';
import { itemTokenEstimate } from '../../../engines/window/window-item.ts';
import type { Services } from '../../../services.ts';
import type { ContextItem } from '../context-item.ts';
import { callOf } from '../read-entry.ts';
import type { ThreadStore, Wording } from '../thread-store.ts';
import { inputPieces, type Piece } from './input-pieces.ts';
import { itemTitle } from './item-title.ts';

/** Writes one attempt into the ledger as it happens, so that a crash loses nothing of it. It never fails the turn. */
export class AttemptRecord {
  readonly #calls = new Map<string, { item: ContextItem; made: RunItem }>();
  /** The scripts that a rebuilt session replays, and the calls inside them, whose journal entries do not say so. */
  readonly #scripts = new Set<string>();
  readonly #nested = new Set<string>();
  /** What the model has streamed since its last whole text. */
  #unfinished = '';
  #last: 'input' | 'steered' | 'step' | 'agent' = 'input';
  #hasSteps = false;
  /** The tool of the newest call, as the model named it. */
  #called?: string;
  /** Belongs to the first item of the answer that has just come. */
  #kept?: Keepsake;
  /** The place in the ledger of the first item that it read. */
  from?: number;

  constructor(
    private readonly services: Services,
    private readonly store: ThreadStore,
    private readonly about: Required<Pick<ContextItem, 'runId' | 'origin'>>,
  ) {}

  open(pieces: readonly Piece[]): ContextItem[] {
    this.services.ledger.recording.set(this.about.runId, this);
    this.#write(() => this.store.countTurn(this.about.runId));
    const items = this.#write(() => this.#message(pieces)) ?? [];
    this.from = items[0]?.order;
    this.services.ledger.forgetAgain(this.about.runId);
    return items;
  }

  /** A text that entered the running turn, with the marks of the lines it quotes. Those that enter together stand in one message. */
  heard(text: string, quotes?: string): void {
    const joins = this.#last === 'steered';
    this.#last = 'steered';
    this.#write(() => {
      this.services.db.afterCommit(() => this.services.ledger.forgetAgain(this.about.runId));
      const pieces = inputPieces(this.services, { type: 'text', text }).map((piece) => ({ ...piece, quotes }));
      if (!joins) {
        this.#message(pieces);
        return;
      }
      for (const piece of pieces)
        this.#text({ ...piece, text: (piece.opens ? '\n\n' : '') + piece.text, opens: undefined });
    });
  }

  /** One answer of the model, from an engine that tells them apart; the calls that follow belong to it. */
  step(text: string, kept?: Keepsake): void {
    // An attempt that was given up may still be answered.
    if (this.services.ledger.recording.get(this.about.runId) !== this) return;
    this.#hasSteps = true;
    this.#last = 'step';
    this.#kept = withoutSecrets(kept, (whole) => this.services.secrets.redact(whole));
    this.#said(text);
  }

  event(event: EngineEvent): void {
    if (event.type === 'text') this.#unfinished += event.delta;
    else if (event.type === 'commentary' && !this.#hasSteps) this.#said(event.text);
    if (event.type === 'tool_start') this.#called = event.name;
    if (event.type === 'tool_start' && event.managed) this.#scripts.add(event.callId);
    else if (event.type === 'tool_start' && this.#scripts.has(event.parent ?? '')) this.#nested.add(event.callId);
  }

  journalled(entry: RunItem): void {
    if (entry.kind === 'reasoning' && entry.data.signature) this.#write(() => this.#thought(entry));
    const callId = asText(entry.data.callId);
    const known = this.#calls.get(callId);
    // A call inside a script never was in the model's context.
    const isNested = entry.data.nested || this.#nested.has(callId);
    if (entry.kind === 'tool_call' && !known && !isNested) this.#write(() => this.#call(callId, entry));
    if (entry.kind !== 'tool_result' || !known) return;
    const tokens = itemTokenEstimate({ call: callOf(known.made, entry) });
    this.#write(() => this.store.update({ ...known.item, ref: `item:${entry.id}`, tokens }));
  }

  /** What an attempt had begun to say is kept only where it stays in the chat: else the agent would go on from there. */
  close({ stop, text, error }: EngineResult, { keepsWords = true } = {}): void {
    this.services.ledger.recording.delete(this.about.runId);
    if (stop === 'done' && !this.#hasSteps) this.#said(text);
    else if ((stop === 'interrupted' && keepsWords) || error?.details?.cutOff) this.#said(this.#unfinished.trim());
  }

  #said(text: string): void {
    this.#unfinished = '';
    if (!text.trim()) return;
    this.#last = 'agent';
    this.#write(() => this.#text({ kind: 'assistant', text, opens: 'message', kept: this.#takeKept() }));
  }

  #thought({ id, data }: RunItem): void {
    const text = asText(data.summary);
    const fields = { ref: `item:${id}`, title: itemTitle(text), tokens: tokensForChars(text.length) };
    this.store.append({ ...this.about, kind: 'reasoning', ...fields }, {});
  }

  #call(callId: string, made: RunItem): void {
    const title = itemTitle(`${made.name}: ${asText(made.data.summary ?? made.data.title)}`);
    const tokens = itemTokenEstimate({ call: callOf(made) });
    const wording: Wording = this.#last === 'agent' ? {} : { opens: 'message', kept: this.#takeKept() };
    if (this.#hasSteps && made.name === this.#called) wording.direct = true;
    const fields = { ...this.about, kind: 'tool', ref: `item:${made.id}`, title, tokens } as const;
    this.#calls.set(callId, { made, item: this.store.append(fields, { ...wording, callItemId: made.id }) });
    this.#last = 'agent';
  }

  #message(pieces: readonly Piece[]): ContextItem[] {
    return pieces.map((piece, index) => this.#text(index === 0 ? { ...piece, opens: 'message' } : piece));
  }

  #takeKept(): Keepsake | undefined {
    const kept = this.#kept;
    this.#kept = undefined;
    return kept;
  }

  #text({ kind, ref, text: given, ...wording }: Piece): ContextItem {
    const text = this.services.secrets.redact(given);
    const fields = { ...this.about, kind, ref, title: itemTitle(text), tokens: tokensForChars(text.length) };
    return this.store.append(fields, { ...wording, text });
  }

  #write<T>(write: () => T): T | undefined {
    const { db, log } = this.services;
    return guarded(log, 'context item not recorded', () => db.tx(write), { runId: this.about.runId });
  }
}
