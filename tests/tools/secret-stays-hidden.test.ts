import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { attempt } from '../../common/attempt.ts';
import type { JsonObject } from '../../common/json.ts';
import { launchRuntime } from '../support/runtime.ts';
import { talkToModel } from '../support/talk-to-model.ts';
import { tempFolder } from '../support/temp-folder.ts';

const value = 'Plum&Tiger?Oak>>77x';
const bytes = Buffer.from(value);
const forms = [
  value,
  bytes.toString('base64'),
  bytes.toString('base64url'),
  bytes.toString('hex'),
  encodeURIComponent(value),
  [...value].join(' '),
  'PIN: 739184',
];
const all = forms.join('\n');

test('after a start, no form of a stored secret reaches a model, the page or the data folder', async () => {
  const folder = tempFolder();
  const path = join(folder, 'found.txt');
  writeFileSync(path, `${all}\n`);
  const { runtime: first, page: before, model, agentId, chatId: conversationId } = await talkToModel();
  await before.call('secrets.save', { id: 'bank', label: 'Bank', kind: 'password', value });
  await before.call('secrets.save', { id: 'pin', label: 'Door', kind: 'password', value: '739184' });
  await first.stop();
  const runtime = await launchRuntime({ data: first.data, fake: false });
  const page = await runtime.connect();
  const other = await page.call('chats.create', { title: 'Other', agentIds: [agentId] });
  await page.subscribe('org', `chat:${conversationId}`, `chat:${other.id}`, `runs:${agentId}`);

  const use = (name: string, args: JsonObject) => ({ tool: 'tools.call', args: { name, args } });
  const replies = [
    use('files.read', { path }),
    use('files.search', { path: folder, query: 'l', content: true }),
    use('shell.exec', { command: 'cat found.txt; echo "$KEY" >&2', cwd: folder, env: { KEY: 'secret://bank' } }),
    use('chat.notes.write', { text: all }),
    use('no.such.tool', { text: all }),
    [{ text: `<chat to="${other.id}">Meanwhile:\n${all}</chat>` }, use('chat.list', {})],
    [{ reasoning: all }, { text: `Finished:\n${all}`, pieceLength: 3 }],
  ];
  let ownWordsFrom = 0;
  model.respond = ({ tools }) => {
    if (replies.length === 4) ownWordsFrom = model.traffic.length;
    return tools.length > 0 ? replies.shift() : undefined;
  };
  await page.call('ui.saveDraft', { conversationId, text: all });
  await page.call('messages.send', { conversationId, body: `Look at this:\n${all}` });
  const lines = () => page.call('messages.list', { conversationId });
  await expect.poll(async () => (await lines()).at(-1)?.body).toContain('Finished:');
  const runs = () => page.call('agents.runs', { id: agentId });
  await expect.poll(async () => (await runs())[0]?.status).toBe('done');
  const ownWordsTo = model.traffic.length;
  await page.call('messages.send', { conversationId, body: 'And now?' });
  await expect.poll(async () => (await runs()).map(({ status }) => status)).toEqual(['done', 'done']);

  const places: Record<string, string> = {
    // Within its turn a model gets its own calls back as it wrote them, and learns nothing by that.
    requests: model.traffic
      .filter((_, index) => index < ownWordsFrom || index >= ownWordsTo)
      .map(({ raw }) => raw)
      .join('\n'),
    chat: JSON.stringify(await lines()),
    events: JSON.stringify(page.events),
  };
  for (const entry of readdirSync(runtime.data, { recursive: true, withFileTypes: true })) {
    const file = join(entry.parentPath, entry.name);
    // The runtime goes on writing meanwhile: a file on its way to its name may be gone.
    if (entry.isFile()) places[file] = attempt(() => readFileSync(file, 'latin1')) ?? '';
  }
  expect(model.requests.flatMap(({ results }) => results)[0]?.text).toContain('secret://bank');
  expect(places.events).toContain('Meanwhile:');
  const leaks = Object.entries(places).flatMap(([place, text]) =>
    forms.filter((form) => text.includes(form)).map((form) => `${place}: ${form}`),
  );
  expect(leaks).toEqual([]);
});
