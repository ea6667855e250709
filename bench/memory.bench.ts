import { keywordQuery } from '../common/text/keywords.ts';
import { maxNotesRead } from '../runtime/memory/folder/list-notes.ts';
import type { Services } from '../runtime/services.ts';
import { Database } from '../runtime/storage/database.ts';
import { noteBody, writeNotes } from './many-notes.ts';
import { medianTime, percentile, report, timeOf } from './measure.ts';
import { withFolder, withRuntimeOn } from './with-runtime.ts';
import { withServices } from './with-services.ts';

const noteCount = 10_000;
const queries = ['invoice customer overdue', 'steuerberatung termin', 'word17 word230 delivery', 'ticket INV-2024-77'];

export function run(): Promise<void> {
  return withFolder(async (data) => {
    writeNotes(data, noteCount);
    await reportStart(data);
    await reportIndexing(data);
    await withServices(data, reportSearch);
  });
}

function reportStart(full: string): Promise<void> {
  return withFolder(async (empty) => {
    const startOn = async (data: string) => {
      const began = performance.now();
      return withRuntimeOn(data, (runtime) => runtime.call('chats.list').then(() => performance.now() - began));
    };
    const [ours, bare]: [number[], number[]] = [[], []];
    for (let n = 0; n < 7; n++) {
      ours.push(await startOn(full));
      bare.push(await startOn(empty));
    }
    report(
      'ms',
      { label: 'start with 10,000 notes until the first answer', value: percentile(ours, 50) },
      { label: 'an empty company', value: percentile(bare, 50) },
    );
  });
}

function reportIndexing(data: string): Promise<void> {
  return withRuntimeOn(data, async (runtime) => {
    const page = await runtime.connect();
    const waits: number[] = [];
    let indexMs = 0;
    // The first page's kinds need every note, so it fills the index.
    const indexing = timeOf(() => page.call('knowledge.list', {})).then((ms) => (indexMs = ms));
    while (!indexMs) waits.push(await timeOf(() => page.call('chats.list')));
    await indexing;
    report(
      'ms',
      { label: `the slowest of ${waits.length} calls while the notes are indexed`, value: Math.max(...waits) },
      { label: 'the indexing', value: indexMs },
    );
  });
}

async function reportSearch({ knowledge }: Services): Promise<void> {
  await knowledge.search({ text: 'first' });
  const bare = new Database(':memory:');
  bare.exec("CREATE VIRTUAL TABLE words USING fts5(title, body, tokenize = 'unicode61 remove_diacritics 2')");
  // A search sees only the newest notes, so the baseline gets no more.
  for (let n = noteCount - maxNotesRead; n < noteCount; n++)
    bare.run('INSERT INTO words VALUES (?, ?)', [`Note ${n}`, noteBody(n)]);
  const sql = 'SELECT title, body FROM words WHERE words MATCH ? ORDER BY rank LIMIT 10';
  for (const text of queries) {
    report(
      'ms',
      { label: `search for "${text}"`, value: await medianTime(101, () => knowledge.search({ text })) },
      {
        label: 'a bare full-text query',
        value: await medianTime(101, () => bare.all(sql, [keywordQuery(text, 'any') ?? ''])),
      },
    );
  }
  bare.close();
}
