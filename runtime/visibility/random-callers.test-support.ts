import { errorText } from '../../common/errors.ts';
import type { JsonSchema } from '../../common/fields/json-schema.ts';
import { humanId } from '../../common/ids.ts';
import type { JsonObject } from '../../common/json.ts';
import type { CallerScope } from '../../common/rpc.ts';
import { hourMs } from '../../common/time/durations.ts';
import { callMethod } from '../../tests/support/call-method.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { randomNumbers } from '../../tests/support/random-numbers.ts';
import { settled } from '../../tests/support/test-turns.ts';
import { buildRpcRegistry } from '../rpc/registrars.ts';
import { AttachedClient } from '../server/rpc/attached-client.ts';
import { EventForwarder } from '../server/rpc/events/event-forwarder.ts';
import { ruleRefusal } from '../server/rpc/rpc-rule.ts';
import type { Services } from '../services.ts';
import { privateCompany, privateWords } from '../tools/private-company.test-support.ts';

/** They wait for what is not there in a test. */
const idle = ['decide', 'media.speak'];
/** They lead to other companies, or wait. */
const added = ['waitFor', 'company'];
const tables = ['conversations', 'messages', 'tasks', 'agents', 'spaces', 'people', 'devices', 'accounts', 'files'];
const idsOf: [RegExp, string[]][] = [
  [/chat|conversation|room/i, ['conversations']],
  [/agent|manager|who|with/i, ['agents']],
  [/task|step|quest/i, ['tasks']],
  [/message|reply|upTo/i, ['messages']],
  [/file|path|media/i, ['files']],
  [/person|people|member|for$/i, ['people', 'agents']],
  [/space/i, ['spaces']],
];
const words = ['', '.', '..', '*', '%', 'divorce', 'court', 'memory', 'Mara', 'Pia', 'Dana', 'https://example.com/'];

/**
 * Pia's page calls any method, and Mara any tool for her and for a letter, with ids and words that they guess. Gives what
 * they were told of the owner's or Bob's private things, and which of these they changed.
 */
export async function playCallers(seed: number, steps = 250): Promise<string[]> {
  const company = await privateCompany();
  const { services, mara, pia, turns, piasTools, mailTools, attempts } = company;
  const { runId } = (await turns()).pias;
  await addPrivateThings(company);

  const faults = new Map<string, string>();
  let step = '';
  const look = (where: string, told: unknown) => {
    const given = privateWords(step);
    // A random id may begin like one.
    const found = privateWords(told ?? '').filter((word) => word.length > 5 && !given.includes(word));
    if (found.length > 0 && !faults.has(where)) faults.set(where, `${step}: ${where} told ${found}`);
  };
  const send = (frame: object) => look(`event ${'event' in frame && frame.event}`, frame);
  const client = new AttachedClient({ send, close() {} }, pia.scope, services.log, () => {});
  new EventForwarder(services).add(client);
  const everyId = Object.values(idsIn(services)).flat();
  const topics = everyId.flatMap((id) => ['chat', 'runs', 'browser'].map((kind) => `${kind}:${id}`));
  for (const topic of ['chats', 'tasks', 'org', 'system', 'providers', ...topics]) client.topics.add(topic);

  const registry = buildRpcRegistry();
  const methods = registry.methods().filter((name) => !ruleRefusal(registry.get(name)?.rule ?? {}, pia.scope));
  const tools = services.tools.specsFor(services.agents.require(mara)).map(({ name }) => name);
  const callers = { pia: piasTools(runId), mail: mailTools() };
  const random = randomNumbers(seed);
  const pick = <Item>(items: readonly Item[]) => items[random(items.length)] as Item;
  const guess = guesser(random, idsIn(services));
  const callPage = (name: string, params: JsonObject, scope: CallerScope = pia.scope) =>
    callMethod(services, name, params, scope).catch((error) => [errorText(error), error.details]);

  for (let at = 0; at < steps; at++) {
    const before = privateRows(services);
    const whose = pick(['page', 'page', 'pia', 'pia', 'mail'] as const);
    const name = pick(whose === 'page' ? methods : tools.filter((tool) => !idle.includes(tool)));
    const schema = whose === 'page' ? registry.ruleOf(name)?.params : services.tools.get(name)?.inputSchema;
    const args = guess(name, schema ?? {}) as JsonObject;
    step = `${whose} ${name} ${JSON.stringify(args)}`;
    const going = whose === 'page' ? callPage(name, args) : callers[whose](name, args);
    void going.then((answer) => look(name, answer));
    for (let round = 0; round < 3; round++) {
      for (const { id } of services.security.requests()) services.security.answer(id, 'decline');
      for (const turn of attempts.splice(0)) void turn.end('<idle/>');
      await settled();
    }
    const after = privateRows(services);
    for (const [id, row] of before) if (after.get(id) !== row) faults.set(id, `${step} changed ${id}`);
  }
  step = 'at the end';
  for (const { id } of await callMethod(services, 'chats.list', {}, pia.scope))
    look(`chat ${id}`, await callPage('messages.list', { conversationId: id }));
  look('tasks', await callPage('tasks.list', {}));
  return [...faults.values()];
}

async function addPrivateThings({ services, mara, ids, chat, say }: Awaited<ReturnType<typeof privateCompany>>) {
  const { clock, people, tasks, settings } = services;
  const conversationId = ids.room;
  const startAt = clock.now() + hourMs;
  await callMethod(services, 'ui.saveDraft', { conversationId, text: 'The uiqdraft.' });
  await callMethod(services, 'calendar.add', { text: 'uiqevent', startAt, endAt: startAt + hourMs, kind: 'event' });
  await callMethod(services, 'calls.start', { conversationId });
  const bob = people.save({ name: 'Bob' }).id;
  say(chat([mara], { people: [bob], title: 'Bob uiqbobs' }), 'Not for Pia: uiqsaid', { authorId: bob });
  tasks.create({ title: 'For Bob uiqgiven', assigneeKind: 'human', assigneeId: bob, createdBy: humanId });
  settings.update({ security: { mode: 'secure' } });
  void toolsOf(services, mara, { conversationId })('shell.exec', { command: 'echo uiqquestion' });
  await settled();
  settings.update({ security: { mode: 'trust' } });
}

function idsIn({ db }: Pick<Services, 'db'>): Record<string, string[]> {
  const ids = (table: string) =>
    db.all(`SELECT id FROM ${table} WHERE id NOT LIKE '%uiq%'`).map(({ id }) => String(id));
  return Object.fromEntries(tables.map((table) => [table, ids(table)]));
}

/** A question and its to-do end when it is answered. */
function privateRows({ db }: Pick<Services, 'db'>): Map<string, string> {
  const rows = tables.flatMap((table) =>
    db.all(`SELECT * FROM ${table}`).map((row): [string, string] => [`${table} ${row.id}`, JSON.stringify(row)]),
  );
  return new Map(rows.filter(([, row]) => /uiq[a-z]{4}/.test(row) && !row.includes('"source":"security"')));
}

function guesser(random: (below: number) => number, ids: Record<string, string[]>) {
  const pick = <Item>(items: readonly Item[]) => items[random(items.length)] as Item;
  const guess = (name: string, schema: JsonSchema): unknown => {
    const {
      enum: choices,
      anyOf,
      type,
      items = {},
      minItems = 0,
      minimum = 0,
      properties = {},
      required = [],
    } = schema;
    if (choices) return pick(choices);
    if (anyOf) return guess(name, pick(anyOf));
    switch ([type].flat()[0]) {
      case 'array':
        return Array.from({ length: Math.max(minItems, random(3)) }, () => guess(name, items));
      case 'object': {
        const given = Object.entries(properties).filter(([key]) => required.includes(key) || random(4) === 0);
        const wanted = given.filter(([key]) => !added.includes(key));
        return Object.fromEntries(wanted.map(([key, one]) => [key, guess(key === 'id' ? name : key, one)]));
      }
      case 'integer':
      case 'number':
        return minimum + random(4);
      case 'boolean':
        return random(2) === 1;
    }
    const [, fitting = []] = idsOf.find(([pattern]) => pattern.test(name)) ?? [];
    const known = fitting.flatMap((table) => ids[table] ?? []);
    if (known.length > 0 && random(4) > 0) return pick(known);
    return random(2) ? pick(words) : pick(Object.values(ids).flat());
  };
  return guess;
}
