import { createHash } from 'node:crypto';
import type { JsonObject } from '../../common/json.ts';

/** The words that the scripted model takes to mean the same. */
const synonyms: Record<string, string> = { automobile: 'car', physician: 'doctor', bill: 'invoice' };

/** Each word counts in a dimension of its own, so texts lie close when they share words or synonyms. */
export function wordVector(text: string, dimensions: number): number[] {
  const vector = new Array<number>(dimensions).fill(0);
  for (const word of text.toLowerCase().match(/\p{L}{3,}/gu) ?? []) {
    const at =
      createHash('sha1')
        .update(synonyms[word] ?? word)
        .digest()
        .readUInt32BE() % dimensions;
    vector[at] = (vector[at] ?? 0) + 1;
  }
  return vector;
}

/** The entries come last first, which the protocol allows. */
export function embeddingsAnswer({ input, model, dimensions = 256 }: JsonObject): JsonObject {
  const texts = [input].flat().map(String);
  const data = texts.map((text, index) => ({
    object: 'embedding',
    index,
    embedding: wordVector(text, Number(dimensions)),
  }));
  const tokens = Math.ceil(texts.join('').length / 4);
  return { object: 'list', model, data: data.reverse(), usage: { prompt_tokens: tokens, total_tokens: tokens } };
}
