import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { expect, onTestFinished, test } from 'vitest';
import { systemClock } from '../../../../common/time/clock.ts';
import { emptyMachine } from '../../../../tests/support/empty-machine.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { normalizeVector } from '../vector-math.ts';
import { LocalEmbedder } from './local-embedder.ts';
import { fixtureLines, tinyModel, tinyModelHub, tinyTokenizer } from './tiny-model.test-support.ts';
import { UnigramTokenizer } from './unigram-tokenizer.ts';

const tokenizer = new UnigramTokenizer(tinyTokenizer);

test('the tokenizer cuts texts as sentencepiece does', () => {
  for (const line of fixtureLines('judged.tsv')) {
    const [ids, ...text] = line.split('\t');
    expect(tokenizer.pieces(text.join('\t')).join(' '), line).toBe(ids);
  }
  // Where the judge fuses unknown characters, each has an id here.
  expect(tokenizer.encode('😀Ω').slice(2)).toEqual([3, 3, 2]);
  const long = tokenizer.encode('the '.repeat(600));
  expect([long.length, long[0], long.at(-1)]).toEqual([512, 0, 2]);
  expect(() => new UnigramTokenizer({ model: { type: 'BPE', vocab: [] } })).toThrow('not a Unigram tokenizer');
});

async function localEmbedder(env?: Record<string, string>, idleMs?: number) {
  const dataDir = tempFolder();
  const workerFile = join(dataDir, 'worker.mjs');
  const entry = fileURLToPath(new URL('embedding-worker.ts', import.meta.url));
  await build({ entryPoints: [entry], outfile: workerFile, bundle: true, platform: 'node', format: 'esm' });
  const outside = emptyMachine(dataDir, env);
  const embedder = new LocalEmbedder({ dataDir, outside, clock: systemClock, workerFile, idleMs });
  onTestFinished(() => embedder.stop());
  return embedder;
}

test('the model is downloaded once, answers with the mean of its pieces, and its thread ends when idle', async () => {
  const hub = await tinyModelHub();
  const embedder = await localEmbedder(hub.env, 1);
  const texts = ['the car stands in the garage', 'our doctor'];
  const meanOf = (text: string) => {
    const ids = tokenizer.encode(text);
    return normalizeVector(
      Float32Array.from(tinyTokenizer.model.vocab, (_, at) => ids.filter((id) => id === at).length),
    );
  };
  expect((await Promise.all(texts.map((text) => embedder.embed([text])))).flat()).toEqual(texts.map(meanOf));
  await expect.poll(() => embedder.workers()).toBe(0);
  expect(await embedder.embed(texts)).toEqual(texts.map(meanOf));
  expect(hub.asked.filter((url) => url.includes('/resolve/'))).toHaveLength(2);
});

test.each([
  ['a damaged download', tinyModel(), true, 'checksum does not match'],
  ['a file that is no model', Buffer.from('no model'), false, 'could not be loaded on this PC'],
])('after %s, three times, the local model is off', async (_, model, damaged, text) => {
  const embedder = await localEmbedder((await tinyModelHub(model, { damaged })).env);
  for (let tries = 0; tries < 3; tries++) {
    expect(embedder.possible()).toBe(true);
    await expect(embedder.embed(['the car'])).rejects.toThrow(text);
  }
  expect(embedder.possible()).toBe(false);
});
