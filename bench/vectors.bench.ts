import { mkdirSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { json } from 'node:stream/consumers';
import { maxNotesRead } from '../runtime/memory/folder/list-notes.ts';
import { memoryKey } from '../runtime/memory/search/note-cache.ts';
import { meaningDoc, noteDocText } from '../runtime/memory/vectors/meaning-doc.ts';
import type { Services } from '../runtime/services.ts';
import { percentile, report, timeOf } from './measure.ts';
import { withBareServer, withFolder } from './with-runtime.ts';
import { withServices } from './with-services.ts';

const notes = 10_000;
const dimensions = 512;

/** In a process of its own, as a real model is: it answers each text with a vector picked by its letters. */
const embeddingServer = `
  const vectors = Array.from({ length: 997 }, (_, n) => JSON.stringify(Array.from({ length: ${dimensions} }, (_, at) => +Math.sin(n * 7 + at * n).toFixed(6))));
  require('node:http').createServer(async (request, response) => {
    const { input = [] } = JSON.parse((await require('node:stream/consumers').text(request)) || '{}');
    const pick = (text) => vectors[[...text].reduce((sum, letter) => sum * 31 % 997 + letter.charCodeAt(0), 0) % 997];
    response.end('{"data":[' + input.map((text, index) => '{"index":' + index + ',"embedding":' + pick(text) + '}') + ']}');
  }).listen(0, '127.0.0.1', function () { console.log(this.address().port); });`;

export function run(): Promise<void> {
  return withBareServer([embeddingServer], ({ port }) =>
    withFolder((folder) => withServices(folder, (services) => measure(services, port))),
  );
}

async function measure(services: Services, port: number): Promise<void> {
  const { accounts, settings, knowledge, vectors, db } = services;
  const { id } = await accounts.add({
    provider: 'openai',
    baseUrl: `http://127.0.0.1:${port}/v1`,
    apiKey: 'made-up-key',
  });
  mkdirSync(join(knowledge.memoryRoot, 'company'), { recursive: true });
  const docs = Array.from({ length: notes }, (_, n) => {
    const [path, title, body] = [
      `company/note-${n}.md`,
      `Note ${n}`,
      `About ${n % 500 === 0 ? 'the harbour' : `topic${n % 500}`}. ${'Some words on it. '.repeat(20).trim()}`,
    ];
    writeFileSync(join(knowledge.memoryRoot, path), `---\ntitle: ${title}\n---\n${body}`);
    return meaningDoc(memoryKey(path), memoryKey(path), noteDocText(title, '', body));
  });
  await knowledge.search({ text: 'topic7' });
  settings.update({ routing: { allowPaidFallback: true, embeddings: `${id}:text-embedding-3-small` } });
  const rank = () => vectors.rank({ query: 'topic7', limit: 10, words: [], docs });

  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const whole = { label: 'embedding them all', value: await timeOf(() => rank().then(() => vectors.settled())) };
  delay.disable();
  report('ms', { label: 'longest wait of other calls meanwhile', value: delay.max / 1e6 }, whole);
  report('ms', { label: 'their wait, 99th percentile', value: delay.percentile(99) / 1e6 }, whole);

  const stored = db
    .all<{ vector: Buffer }>('SELECT vector FROM vector_chunks')
    .map(({ vector }) => new Int8Array(vector));
  if (stored.filter(({ length }) => length === dimensions).length !== notes || (await rank()).note)
    throw new Error('Not every note was embedded.');
  const query = Float32Array.from({ length: dimensions }, (_, at) => Math.cos(at));
  /** Taken in turns, so that a busy machine slows both alike. */
  async function beside(
    label: string,
    search: () => Promise<unknown>,
    scanned: Int8Array[],
    call?: () => Promise<unknown>,
  ) {
    const [ours, bare]: [number[], number[]] = [[], []];
    for (let run = 0; run < 200; run++) {
      ours.push(await timeOf(search));
      bare.push(await timeOf(async () => [await call?.(), bareScan(query, scanned)]));
    }
    report(
      'ms',
      { label, value: percentile(ours, 50) },
      { label: call ? 'a bare call and scan' : 'a bare scan', value: percentile(bare, 50) },
    );
  }
  await beside('ranking 10,000 notes, with the call for the query', rank, stored);
  const search = () => knowledge.search({ text: 'the harbour in spring' });
  await beside('a whole search of memory, which covers the newest 5,000', search, stored.slice(-maxNotesRead));
  // On a busy machine, the wait for the model's process alone can be as long as the scan.
  const call = () =>
    new Promise((resolve) =>
      request({ host: '127.0.0.1', port, method: 'POST' }, (answer) => resolve(json(answer))).end(
        '{"input":["spring"]}',
      ),
    );
  await beside('the same, when the baseline asks the model too', search, stored.slice(-maxNotesRead), call);
}

function bareScan(query: Float32Array, vectors: Int8Array[]): number {
  let best = -Infinity;
  for (const vector of vectors) {
    let sum = 0;
    for (let at = 0; at < vector.length; at++) sum += query[at]! * vector[at]!;
    best = Math.max(best, sum);
  }
  return best;
}
