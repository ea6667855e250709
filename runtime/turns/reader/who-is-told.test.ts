import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { settled } from '../../../tests/support/test-turns.ts';
import { argumentsFor } from '../../../tests/support/tool-arguments.ts';
import { builtinToolGroups } from '../../start/builtin-tools.ts';
import { type Place, places, tellingCompany, wordsIn } from './telling-company.test-support.ts';

/** They wait for what is not there in a test, or look at screens. */
const left = /^(decide|media\.speak|call\.leave|context\.fold|(browser|computer|phone|web|app)\..*)$/;

/** Who is told of what was said to whom. */
const readers: Record<string, { asks: Place; mayHear: readonly Place[]; leaks: string[] }> = {
  'the owner, at home': { asks: 'homeq', mayHear: places, leaks: [] },
  'the owner, in the cloud': {
    asks: 'cloudq',
    mayHear: ['cloudq', 'piaq', 'kimq'],
    leaks: [],
  },
  'a colleague': { asks: 'piaq', mayHear: ['piaq'], leaks: [] },
  'somebody outside': { asks: 'kimq', mayHear: ['kimq'], leaks: [] },
};
const records = 'answer chat file line name note pad remind task title why'.split(' ');

test.each(Object.keys(readers))('what tools and the prompt tell %s', { timeout: 300_000 }, async (name) => {
  const { asks, mayHear, leaks } = readers[name]!;
  const company = await tellingCompany();
  const { services, mara, ben, pia, kim, say, rooms, files, taskOf, turnIn, attempts } = company;
  const author = { piaq: { authorId: pia }, kimq: { authorId: kim, authorKind: 'external' as const } };
  say(rooms[asks], 'Find a doctor. How is my gout?', asks in author ? author[asks as keyof typeof author] : {});
  const { runId, system, input, history } = await turnIn(rooms[asks]);
  const told = new Map<string, string[]>();
  const note = (from: string, value: unknown) =>
    told.set(from, [...new Set([...(told.get(from) ?? []), ...wordsIn(value)])].sort());
  for (const text of system.volatile.split(/^(?=## )/m)) note(`prompt ${/.*/.exec(text)}`, text);
  note('prompt', [system.stable, input, history]);

  const agentId = asks === 'homeq' ? ben : mara;
  const tools = toolsOf(services, agentId, { runId, conversationId: rooms[asks] });
  const call = async (tool: string, args: JsonObject) => {
    let isDone = false;
    const going = tools(tool, args).finally(() => {
      isDone = true;
    });
    while (!isDone) {
      for (const { id } of services.security.requests()) services.security.answer(id, 'decline');
      for (const turn of attempts.splice(0)) void turn.end('<idle/>');
      await settled();
    }
    note(tool, await going);
  };
  const { data } = services.paths;
  for (const place of places) {
    const [chat, task, file = ''] = [rooms[place], taskOf(place), files[place]];
    const holder = place === 'homeq' ? ben : mara;
    const ids = { chat, room: chat, agent: holder, with: holder, who: 'all', file, id: task, task, path: data };
    for (const tool of builtinToolGroups().filter((one) => one.does === 'reads' && !left.test(one.name)))
      for (const args of argumentsFor(tool, { ...ids, query: 'gout', search: 'doctor' })) await call(tool.name, args);
    for (const last of ['last-run.md', 'last-prompt.md'])
      await call('files.read', { path: join(data, 'agents', holder, last) });
  }
  for (const path of [data, join(data, 'agents')]) await call('files.search', { query: 'gout', content: true, path });
  await call('tasks.add', { title: 'Find a doctor', for: 'me', quest: 'none' });
  await call('tasks.remind', { list: true, all: true });

  const isClosed = (word: string) => !mayHear.some((place) => word.startsWith(place));
  const found = [...told].flatMap(([from, words]) =>
    words.some(isClosed) ? `${from}: ${words.filter(isClosed)}` : [],
  );
  expect(found.map((leak) => leak.split(':')[0]).sort(), found.join('\n')).toEqual(leaks);
  expect([...new Set([...told.values()].flat())]).toEqual(expect.arrayContaining(records.map((one) => asks + one)));
});
