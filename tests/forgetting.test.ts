import { expect, test } from 'vitest';
import type { JsonObject } from '../common/json.ts';
import { filesHolding, writeFiles } from './support/folder-files.ts';
import { companionOn, playLooks } from './support/play-companion.ts';
import { talkToModel } from './support/talk-to-model.ts';

const words = ['Zebulon', 'quokka'];
const filler = Array.from({ length: 60 }, (_, n) => `filler${'abcdefgh'[n % 8]}${'ijklmnop'[n >> 3]}`).join(' ');

/** A note that was embedded, found, listed and read by the agent, and that its companion saw and thought about. */
async function withKnownNote() {
  const { runtime, page, model, say, runs, agentId, accountId } = await talkToModel('chat', { env: companionOn });
  const { look, reply } = playLooks(model);
  const turn = async (...calls: [string, JsonObject][]) => {
    const before = (await runs()).length;
    reply(...calls.map(([name, args]) => ({ tool: 'tools.call', args: { name, args } })));
    await say('Look after the spare key.');
    await expect.poll(async () => (await runs())[before]?.status).toBe('done');
  };
  await page.call('settings.update', { routing: { allowPaidFallback: true, embeddings: `${accountId}:embedder` } });
  writeFiles(runtime.data, {
    'memory/company/key.md': `---\ntitle: Spare key\ndescription: Ask the quokka\n---\nThe neighbour Zebulon keeps it. ${filler}${' lorem ipsum'.repeat(3000)}`,
  });
  look(({ input }) =>
    JSON.stringify({
      hints: [{ n: Number(/#(\d+) Spare key/.exec(input)?.[1]), line: 'Zebulon has it.' }],
      thought: 'neighbour Zebulon keeps spare key\nthe person likes short answers',
    }),
  );
  await turn(
    ['vector.search', { query: 'spare key', in: ['memory'] }],
    ['knowledge.find', { query: 'spare key' }],
    ['memory.browse', { folder: 'company' }],
    ['memory.read', { path: 'company/key' }],
  );
  await turn();

  /** The tables and files of the data folder that hold one of the words. */
  const places = () => {
    const tables = runtime.withData((db) =>
      db
        .all<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table'")
        .map(({ name }) => name)
        .filter((name) => words.some((word) => JSON.stringify(db.all(`SELECT * FROM "${name}"`)).includes(word))),
    );
    const files = words.flatMap((word) => filesHolding(runtime.data, word)).filter((name) => !name.includes('.db'));
    return [...new Set([...tables, ...files.map((name) => name.replace(agentId, 'me'))])].sort();
  };
  /** What the agent, its companion and the embedding model are sent in one more turn. */
  const sentNext = async () => {
    const before = model.traffic.length;
    await turn();
    return model.traffic.slice(before).map(({ raw }) => raw);
  };
  expect(places()).toEqual(expect.arrayContaining(['kv', 'memory/agents/me/thoughts.md', 'vector_chunks']));
  return { runtime, page, turn, places, sentNext };
}

test("the person's forgetting leaves the words only in the journal of past runs", async () => {
  const { runtime, page, places, sentNext } = await withKnownNote();
  await page.call('knowledge.forget', { id: 'company:key.md', confirm: true });
  // The stored whole of the long output waits for the clean-up, which takes only files that nothing names.
  const due = runtime.withData((db) => db.all<{ key: string }>("SELECT key FROM kv WHERE ns = 'files.reclaim'"));
  expect(places()).toEqual([expect.stringContaining(due[0]!.key), 'run_items']);
  expect(runtime.withData((db) => db.all('SELECT id FROM run_items WHERE instr(data, ?)', [due[0]!.key]))).toEqual([]);
  const sent = (await sentNext()).join();
  expect(sent).not.toMatch(/Zebulon|quokka/);
  expect(sent).toContain('the person likes short answers');
});

test("an agent's forgetting reaches its companion too", async () => {
  const { turn, places, sentNext } = await withKnownNote();
  await turn(['memory.forget', { path: 'company/key' }]);
  expect(places()).not.toContain('vector_chunks');
  const looks = (await sentNext()).filter((raw) => raw.includes('I am the subconscious'));
  expect(looks).toEqual([expect.not.stringMatching(/Zebulon|quokka/)]);
});

test('a deleted line is sent to the model no more, whether it waited for a step or was read, found and quoted', async () => {
  const { runtime, page, model, say, runsAre } = await talkToModel();
  const remove = (id: string) => page.call('messages.delete', { id });
  model.reply(async () => {
    await remove((await say('The gate opens with quokka.')).id);
    return [{ tool: 'files.list' }];
  }, 'Done. <idle/>');
  await say('What is in my folder?');
  await runsAre('done');
  expect(model.traffic.map(({ raw }) => raw).join()).not.toContain('quokka');

  model.reply([{ tool: 'chat.read' }, { tool: 'chat.search', args: { query: 'neighbour' } }], 'I know. <idle/>');
  const line = await say('The neighbour Zebulon has the key.');
  await runsAre('done', 'done');
  model.reply('Yes. <idle/>');
  await say('Did you get that?', { replyTo: line.id });
  await runsAre('done', 'done', 'done');
  expect(model.traffic.at(-1)?.raw).toContain('Zebulon');
  await remove(line.id);

  const before = model.traffic.length;
  model.reply('Hello. <idle/>');
  await say('Hello?');
  await runsAre('done', 'done', 'done', 'done');
  const sent = model.traffic.slice(before).map(({ raw }) => raw);
  expect(sent).toEqual([expect.stringContaining('Did you get that?')]);
  expect(sent.join()).not.toContain('Zebulon');
  expect(filesHolding(runtime.data, 'Zebulon').filter((name) => !name.includes('.db'))).toEqual([]);
});
