import { expect, test } from 'vitest';
import { deferred } from '../../../common/deferred.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { wordVector } from '../../../fakes/model-server/embeddings.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { blendHits } from './blend-hits.ts';
import type { Embedder } from './embedder.ts';
import { EmbeddingQueue } from './embedding-queue.ts';
import type { MeaningDoc } from './meaning-doc.ts';
import { isKeyUnder, meaningDoc } from './meaning-doc.ts';
import { normalizeVector, quantizeInt8 } from './vector-math.ts';
import { VectorStore } from './vector-store.ts';

const doc = (name: string, text = name) => meaningDoc(`memory/${name}`, `memory/${name}`, text);

async function queueWith(batch = 3) {
  const { db, clock, log } = await testServices();
  const store = new VectorStore(db, clock);
  const sent: string[][] = [];
  const model = { refuses: (_text: string): boolean => false, gate: Promise.resolve() };
  const embedder: Embedder = {
    id: 'test',
    batch,
    remote: true,
    async embed(texts, purpose) {
      if (purpose === 'document') sent.push([...texts]);
      await model.gate;
      if (texts.some(model.refuses)) throw new Error('refused');
      return texts.map((text) => normalizeVector(new Float32Array(wordVector(text, 64))));
    },
  };
  const queue = new EmbeddingQueue({ store, clock, log, embedder: () => embedder, redact: (text) => text });
  async function searchLater(docs: MeaningDoc[]) {
    clock.advance(5 * minuteMs);
    await queue.rank({ query: 'query', limit: 1, words: [], docs });
    await queue.settled();
  }
  const embedded = () =>
    store
      .keys()
      .filter((key) => store.get(key)?.vector)
      .sort();
  return { queue, store, sent, model, searchLater, embedded };
}

test('word scores and meaning scores are blended, and the best hit is 1', () => {
  const hits = (scores: Record<string, number>) => Object.entries(scores).map(([key, score]) => ({ key, score }));
  expect(blendHits(hits({ A: 1, B: 0.4 }), hits({ E: 0.1, D: 0.7, A: 0.5, C: 0.7 }), 3)).toEqual([
    { key: 'A', score: 1 },
    { key: 'B', score: 0.6 },
    { key: 'C', score: 0.467, byMeaning: true },
  ]);
  expect(blendHits([], hits({ A: -0.2, B: -0.1 }), 0)).toEqual([{ key: 'B', score: 0, byMeaning: true }]);
  expect([...quantizeInt8(new Float32Array([1, -1.2, 0.5, -0.5, 0.004, 0.0039]))]).toEqual([127, -127, 64, -63, 1, 0]);
  expect(['C:/a', 'C:/a/b#0', 'C:/a#3', 'C:/ab#0', 'C:/a#x'].filter((key) => isKeyUnder(key, 'C:/a'))).toHaveLength(3);
});

test('a text that the model always refuses holds up no other, and is given up until it changes', async () => {
  const { queue, sent, model, searchLater, embedded } = await queueWith();
  model.refuses = (text) => text === 'bad';
  const docs = ['bad', 'one', 'two', 'three'].map((name) => doc(name));
  await searchLater(docs);
  queue.need(docs);
  expect(sent).toEqual([['bad', 'one', 'two']]);

  for (let round = 0; round < 8; round++) await searchLater(docs);
  expect(embedded()).toEqual(['memory/one', 'memory/three', 'memory/two']);
  expect(sent.filter(([text]) => text === 'bad')).toHaveLength(5);
  await searchLater([doc('bad', 'mended')]);
  expect(embedded()).toContain('memory/bad');
});

test('a server that is down for long costs no text its tries', async () => {
  const { model, searchLater, embedded } = await queueWith();
  model.refuses = () => true;
  for (let round = 0; round < 8; round++) await searchLater([doc('one')]);
  model.refuses = () => false;
  await searchLater([doc('one')]);
  expect(embedded()).toEqual(['memory/one']);
});

test('what changes or is forgotten while it waits leaves nothing of its old text', async () => {
  const { queue, store, sent, model } = await queueWith(2);
  const answer = deferred<void>();
  model.gate = answer.promise;
  queue.need([doc('edited', 'old'), doc('sent'), doc('unsent')]);
  queue.need([doc('edited', 'new')]);
  queue.forget('memory/sent');
  queue.forget('memory/unsent');
  answer.resolve();
  await queue.settled();
  expect(sent).toEqual([['old', 'sent'], ['new']]);
  expect(store.keys().map((key) => [store.text(key)?.text, store.get(key)?.model])).toEqual([['new', 'test']]);
});
