import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { settled } from '../../../tests/support/test-turns.ts';
import { argumentsFor } from '../../../tests/support/tool-arguments.ts';
import { buildRpcRegistry } from '../../rpc/registrars.ts';
import { mayHear } from '../../security/others-chats.ts';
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

const reading =
  /\.(get|list|log|runs|items|status|read|search|prompt|activity|org|core|export|meta|thread|threadNews|members|recent|live|uses|requests|securityLog|receipts|chats|audit|facts|describe|apps|state|reading|toShare|piles|context|diagnostics|readPath|listPath)$/;

test('what a call by ot, or by a script, tells of what was said at home', { timeout: 300_000 }, async () => {
  const { services, mara, ben, say, rooms, taskOf, turnIn, attempts } = await tellingCompany();
  say(rooms.cloudq, 'How is my gout?');
  say(rooms.homeq, 'How is my gout?');
  const [away, home] = [await turnIn(rooms.cloudq), await turnIn(rooms.homeq)];
  const told = services.runs.list(ben, 9).findLast(({ conversationId }) => conversationId === rooms.homeq)!;
  const [line] = services.chats.messages(rooms.homeq, { limit: 1 });
  const named = {
    conversation: rooms.homeq,
    agent: ben,
    with: ben,
    task: taskOf('homeq'),
    run: told.id,
    path: services.paths.data,
  };
  const ids = [rooms.homeq, ben, taskOf('homeq'), told.id, line!.id];
  const registry = buildRpcRegistry();

  const leaksTo = async (scope: CallerScope) => {
    const found = new Map<string, string[]>();
    for (const name of registry.methods().filter((one) => registry.ruleOf(one) && reading.test(one)))
      for (const id of ids)
        for (const args of argumentsFor(
          { inputSchema: registry.ruleOf(name)!.params },
          { ...named, id, query: 'gout', text: 'gout' },
        )) {
          let isDone = false;
          const going = callMethod(services, name, args, scope)
            .catch(() => '')
            .finally(() => {
              isDone = true;
            });
          while (!isDone) {
            for (const { id } of services.security.requests()) services.security.answer(id, 'decline');
            for (const turn of attempts.splice(0)) void turn.end('<idle/>');
            await settled();
          }
          const words = wordsIn(await going).filter((word) => word.startsWith('homeq'));
          if (words.length > 0) found.set(name, words);
        }
    return [...found.keys()].sort();
  };
  expect(await leaksTo({ kind: 'owner', agentId: mara, runId: away.runId })).toEqual([]);
  expect(await leaksTo(callers.script)).toEqual([]);
  const open = [
    'chats.get',
    'chats.list',
    'messages.list',
    'notes.get',
    'runs.items',
    'schedules.list',
    'tasks.get',
    'tasks.list',
  ];
  expect(await leaksTo({ kind: 'owner', agentId: ben, runId: home.runId })).toEqual(expect.arrayContaining(open));

  const news = { 'message.created': line, 'task.upserted': services.tasks.get(taskOf('homeq')) };
  for (const [event, data] of Object.entries(news))
    expect([mara, undefined, ben].map((id) => mayHear(services, id, event, data))).toEqual([false, false, true]);
});
