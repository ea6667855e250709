import type { JsonObject } from '../../../../common/json.ts';
import { asNumber, asObject, asText } from '../../../../common/json.ts';
import type { EngineEvent } from '../../contract/engine-event.ts';

/** Reports each thought once, whether it streams or comes whole. */
export class Thinking {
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
export function addNew(set: Set<string>, key: string): boolean {
  return set.size < set.add(key).size;
}
