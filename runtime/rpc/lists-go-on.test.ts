import { expect, test } from 'vitest';
import { is } from '../../common/fields/is.ts';
import { asObject, type JsonObject } from '../../common/json.ts';
import { method, skip } from '../../common/methods/method.ts';
import { dayMs } from '../../common/time/durations.ts';
import { callMethod } from '../../tests/support/call-method.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { amounts, fillLists } from '../../tests/support/fill-lists.ts';
import { writeFiles } from '../../tests/support/folder-files.ts';
import { insertRows } from '../../tests/support/insert-rows.ts';
import { danasCompany } from '../../tests/support/test-company.ts';
import { builtinToolGroups } from '../start/builtin-tools.ts';
import { buildRpcRegistry } from './registrars.ts';

// Whatever gives some of a list is read to its end here, and compared with what is there. A new method with a `limit` and a
// new tool that lists get their place in these tables.

test('a method that gives some of a list also reads on in it', () => {
  method<string[]>().takes('Reads on.', { limit: is.integer(1, 9).maybe(), skip });
  // @ts-expect-error: It would end after nine without a word.
  method<string[]>().takes('Ends.', { limit: is.integer(1, 9).maybe() });
});

async function largeCompany() {
  const company = await danasCompany();
  const { services, mara, ann, chat, now } = company;
  const chatId = chat([mara]);
  fillLists(services.db, { agentId: mara, chatId, now });
  return { ...company, chatId, ann };
}

test('every list of a method can be read to its end', async () => {
  const { services, mara, ann, chatId, now } = await largeCompany();
  const many = Array.from({ length: 130 }, (_, n) => n);
  services.db.tx(() => {
    for (const n of many) {
      insertRows(services.db, 'runs', {
        id: `run_${n}`,
        agent_id: mara,
        trigger: 'message',
        status: 'done',
        started_at: now + n,
      });
      insertRows(services.db, 'spend', { id: `sp_${n}`, agent_id: mara, amount: n, currency: 'EUR', kind: 'tokens' });
      insertRows(services.db, 'split_groups', {
        id: `spg_${n}`,
        agent_id: mara,
        parent_run_id: `run_${n}`,
        status: 'gathered',
        created_at: n,
      });
      insertRows(services.db, 'people_audit', {
        person_id: ann,
        at: n,
        actor: 'human',
        action: `updated ${n}`,
        details: {},
      });
      const call = { id: `call_${n}`, lines: [], startedAt: n, endedAt: n + 1 };
      const line = { id: `call_${n}`, conversation_id: chatId, seq: 2000 + n, author_kind: 'system', kind: 'status' };
      insertRows(services.db, 'messages', { ...line, meta: { call }, created_at: n });
    }
  });
  const notes = many.map((n) => [`company/customer-${n}.md`, `---\ntitle: Customer ${n}\n---\nLikes zebras.\n`]);
  writeFiles(services.knowledge.memoryRoot, Object.fromEntries(notes));

  const weeksAgo = { completedSince: now - 22 * dayMs, completedBefore: now - 20 * dayMs };
  const sinceThen = { completedSince: now - 22 * dayMs, includeSteps: true };
  const work = amounts.open + amounts.ended + amounts.older + 1 + amounts.todos;
  const lists: Record<string, [params: JsonObject, count: number][]> = {
    'agents.runs': [[{ id: mara }, many.length]],
    'calls.recent': [[{}, many.length]],
    'chats.search': [
      [{ text: 'zebra' }, amounts.hits],
      [{ text: 'zebra', conversationId: chatId, limit: 7 }, amounts.hits],
    ],
    'knowledge.search': [[{ text: 'zebras' }, many.length]],
    'media.list': [
      [{}, amounts.media],
      [{ text: 'photo' }, amounts.media],
    ],
    'people.audit': [[{ id: ann }, many.length]],
    'spend.list': [[{ limit: 50 }, many.length]],
    'splits.list': [[{ agentId: mara }, many.length]],
    'tasks.list': [
      [{}, work],
      [sinceThen, amounts.ended + amounts.older + 1],
      [weeksAgo, 1],
    ],
    'todos.list': [[{}, amounts.todos]],
  };
  // These go on from a place in the list.
  const otherwise = ['knowledge.list', 'messages.list'];
  const registry = buildRpcRegistry();
  const limited = registry.methods().filter((name) => 'limit' in asObject(registry.ruleOf(name)?.params?.properties));
  expect(limited.sort()).toEqual([...Object.keys(lists), ...otherwise].sort());

  for (const [name, cases] of Object.entries(lists))
    for (const [params, count] of cases) {
      const found: string[] = [];
      for (let part = ['']; part.length > 0; found.push(...part)) {
        const answer: unknown = await callMethod(services, name, { ...params, skip: found.length });
        part = (Array.isArray(answer) ? answer : Object.values(asObject(answer)).flat()).map((item) =>
          JSON.stringify(item),
        );
      }
      expect([name, found.length, new Set(found).size]).toEqual([name, count, count]);
    }
});

test('an agent reads every list to its end by the call that its last line names', async () => {
  const { services, mara, chatId } = await largeCompany();
  const notes = Array.from({ length: 230 }, (_, n) => [`company/n${n}.md`, `---\ntitle: Note ${n}\n---\nText.\n`]);
  writeFiles(services.knowledge.memoryRoot, Object.fromEntries(notes));
  const bills = Array.from({ length: 620 }, (_, n) => [`bills/bill-${n}.txt`, 'Paid']);
  writeFiles(services.paths.workspace, Object.fromEntries(bills));
  const call = toolsOf(services, mara, { conversationId: chatId });
  const lists: Record<string, [args: JsonObject, entry: RegExp, count: number][]> = {
    'chat.list': [[{}, /"id":"room_\d+"/g, amounts.chats]],
    'chat.search': [[{ query: 'zebra' }, /The zebra \d+/g, amounts.hits]],
    'files.list': [[{ path: 'bills' }, /bill-\d+/g, bills.length]],
    'files.search': [
      [{ query: 'bill' }, /bill-\d+/g, bills.length],
      [{ query: 'paid', content: true, path: 'bills' }, /bill-\d+/g, bills.length],
    ],
    'media.search': [[{}, /"fileId":"\w+"/g, amounts.media]],
    'memory.browse': [[{ folder: 'company' }, /company\/n\d+\.md/g, notes.length]],
    'tasks.list': [
      [{}, /\bopen_\d+(?= · )/g, amounts.open],
      [{ who: 'all' }, /\b(?:open|todo)_\d+(?= · )/g, amounts.open + amounts.todos],
      [{ done: true }, /\bended_\d+(?= · )/g, amounts.ended],
      [{ search: 'call customer', who: 'person' }, /\btodo_\d+(?= · )/g, amounts.todos],
    ],
  };
  const short = ['patterns.find', 'people.list'];
  // These have no end that is cut off, or tell of it in their own way: a page, a count, a wider search.
  const otherwise =
    `agents.list agents.log browser.find calendar.list companies.list context.list devices.list knowledge.find library.find modes.list models.list secrets.list spaces.list tools.find vector.search
    web.search`.split(/\s+/);
  const specs = services.tools.specsFor(services.agents.require(mara));
  const limited = specs.filter(({ inputSchema }) => 'skip' in asObject(inputSchema.properties)).map(({ name }) => name);
  expect(limited.sort()).toEqual([...Object.keys(lists), ...short].sort());
  const names = new Set([...specs, ...builtinToolGroups()].map(({ name }) => name));
  const listing = [...names].filter((name) => /\.(?:browse|find|list|log|search)$/.test(name));
  expect(listing.sort()).toEqual([...limited, ...otherwise].sort());

  for (const [name, cases] of Object.entries(lists))
    for (const [first, entry, count] of cases) {
      const found = new Set<string>();
      for (let args: JsonObject | undefined = first; args; ) {
        const { text } = await call(name, args);
        for (const [id] of text.matchAll(entry)) found.add(id);
        const next = /(?:more: |more – )tasks\.list \{skip: (\d+)\}|There are more .*: \S+ (\{.*\})$/m.exec(text);
        args = next ? (next[2] ? JSON.parse(next[2]) : { skip: Number(next[1]) }) : undefined;
      }
      expect([name, first, found.size]).toEqual([name, first, count]);
    }
});
