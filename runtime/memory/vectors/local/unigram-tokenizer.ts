import { asNumber, asObject, asText } from '../../../../common/json.ts';
import { oneLine } from '../../../../common/text/cut-text.ts';

const [startId, endId] = [0, 2];
const maxPieceLength = 32;

/** Cuts a text into the pieces of the vocabulary whose scores add up to the most. */
export class UnigramTokenizer {
  readonly #vocabulary = new Map<string, { id: number; score: number }>();
  readonly #unknown: { id: number; score: number };
  readonly #longest: number;

  /** Takes the parsed tokenizer.json. */
  constructor(json: unknown) {
    const { type, vocab, unk_id } = asObject(asObject(json).model);
    if (type !== 'Unigram' || !Array.isArray(vocab)) throw new Error('not a Unigram tokenizer');
    let [lowest, longest] = [0, 1];
    for (const [id, entry] of vocab.entries()) {
      const [piece, score] = [asText(entry[0]), asNumber(entry[1]) ?? 0];
      this.#vocabulary.set(piece, { id, score });
      lowest = Math.min(lowest, score);
      longest = Math.max(longest, piece.length);
    }
    this.#unknown = { id: asNumber(unk_id) ?? 3, score: lowest - 10 };
    this.#longest = Math.min(longest, maxPieceLength);
  }

  encode(text: string, max = 512): number[] {
    return [startId, ...this.pieces(text).slice(0, max - 2), endId];
  }

  pieces(given: string): number[] {
    const words = oneLine(given.normalize('NFKC'));
    if (!words) return [];
    const text = `▁${words.replaceAll(' ', '▁')}`;

    // For each position: the best way there, by its total and its last step.
    const best: ({ total: number; from: number; id: number } | undefined)[] = new Array(text.length + 1);
    for (let from = 0; from < text.length; from++) {
      const before = from === 0 ? 0 : best[from]?.total;
      if (before === undefined) continue;
      for (const { end, id, score } of this.#steps(text, from)) {
        if (before + score > (best[end]?.total ?? -Infinity)) best[end] = { total: before + score, from, id };
      }
    }
    const ids: number[] = [];
    for (let step = best[text.length]; step; step = best[step.from]) ids.push(step.id);
    return ids.reverse();
  }

  #steps(text: string, from: number): { end: number; id: number; score: number }[] {
    const steps = [];
    for (let end = from + 1; end <= Math.min(text.length, from + this.#longest); end++) {
      const piece = this.#vocabulary.get(text.slice(from, end));
      if (piece) steps.push({ end, ...piece });
    }
    if (steps.length > 0) return steps;
    return [{ end: from + ((text.codePointAt(from) ?? 0) > 0xffff ? 2 : 1), ...this.#unknown }];
  }
}
