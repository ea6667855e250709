import type { Message } from '../../../../common/records/message.ts';

const maxKept = 1000;

/**
 * Where deleted lines stood here: each PC numbers a chat's lines as they come to it, so the note from the PC that deleted one
 * may give the number of another. Only a turn that ran at the time still holds such a line, so nothing of this is stored.
 */
export class DeletedPlaces {
  readonly #seqs = new Map<string, number>();

  add({ id, seq }: Message): void {
    this.#seqs.set(id, seq);
    const [oldest] = this.#seqs.keys();
    if (oldest !== undefined && this.#seqs.size > maxKept) this.#seqs.delete(oldest);
  }

  seqOf(id: string): number | undefined {
    return this.#seqs.get(id);
  }
}
