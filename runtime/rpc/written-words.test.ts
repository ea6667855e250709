import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { humanId } from '../../common/ids.ts';
import { hourMs } from '../../common/time/durations.ts';
import { askingCompany } from '../../tests/support/asking-company.ts';
import { callers, callMethod } from '../../tests/support/call-method.ts';

const keyOf = (n: number) => `ghp_${`a${n}B2`.repeat(9).slice(0, 36)}`;

async function company() {
  const { services, ben, chatId: conversationId, ask } = await askingCompany();
  let asks = 0;
  const asked = () => {
    const messageId = ask([
      { type: 'choice', question: `Which key ${++asks}?`, options: ['old', 'new'], todo: true },
    ]).id;
    return { messageId, id: services.tasks.repo.personTodosOfLine(messageId)[0]!.id };
  };
  /** A card that waits for the person: the ask, and work that cannot go on without it. */
  const waiting = () => {
    const { id } = asked();
    return [id, services.tasks.create({ title: 'Log in', assigneeId: ben, dependsOn: [id], createdBy: ben }).id];
  };
  const task = () => services.tasks.create({ title: 'Deploy', assigneeId: ben, createdBy: humanId }).id;
  const said = () => services.chats.send({ conversationId, authorId: humanId, body: 'I wrote this by hand.' }).id;
  const spec = { kind: 'once', at: services.clock.now() + hourMs };
  /** Every way in which the person writes to agents besides a line, with a key in the words. */
  const ways = (key: string): [method: string, params: () => object][] => [
    ['messages.schedule', () => ({ conversationId, body: `Use ${key}`, spec })],
    ['tasks.create', () => ({ title: `Deploy with ${key}`, to: ben, notes: key, plan: [`Log in with ${key}`] })],
    ['tasks.addLine', () => ({ text: `Deploy with ${key}`, clientId: key.slice(-9) })],
    ['tasks.update', () => ({ id: task(), patch: { notes: `The key: ${key}` } })],
    ['tasks.give', () => ({ id: task(), to: ben, note: `Use ${key}` })],
    ['tasks.finish', () => ({ id: task(), note: `Done with ${key}` })],
    ['tasks.finish', () => ({ id: asked().id, answer: { choice: 'new', text: key } })],
    ['tasks.answerCard', () => ({ ids: waiting(), reply: `It is ${key}` })],
    ['todos.decline', () => ({ id: asked().id, reason: `Not ${key}` })],
    ['blocks.answer', () => ({ messageId: asked().messageId, blockIndex: 0, answer: { text: key } })],
    ['notes.save', () => ({ conversationId, text: `Key: ${key}` })],
    ['agents.setHuman', () => ({ agentId: ben, text: `Log in with ${key}` })],
    ['agents.setText', () => ({ agentId: ben, id: 'human', text: `Log in with ${key}` })],
    ['agents.create', () => ({ name: `Ida ${key.slice(5, 7)}`, instructions: `Deploy with ${key}` })],
    ['agents.update', () => ({ id: ben, patch: { instructions: `Deploy with ${key}` } })],
    ['texts.setCompany', () => ({ id: 'company-how', text: `We deploy with ${key}` })],
    ['skills.save', () => ({ name: 'deploy', description: 'Deploys', body: `Use ${key}` })],
    ['modes.save', () => ({ key: 'ops', name: 'Ops', description: `With ${key}`, instructions: `Use ${key}` })],
    ['chats.create', () => ({ agentIds: [ben], firstMessage: `Use ${key}` })],
    ['references.remember', () => ({ messageId: said(), why: `So nobody asks for ${key}` })],
    ['security.saveTopic', () => ({ mode: 'trust', topic: 'general', text: `Never share ${key}` })],
    ['calendar.add', () => ({ text: `Rotate ${key}`, startAt: services.clock.now() + hourMs, kind: 'event' })],
  ];
  return { services, ways };
}

/** The whole data file as text, and the texts beside it. */
function stored({ db, paths }: Awaited<ReturnType<typeof company>>['services']): string {
  const tables = db.all("SELECT name FROM sqlite_schema WHERE type = 'table' AND sql NOT LIKE '%VIRTUAL%'");
  const texts = [paths.data, paths.workspace].flatMap((folder) =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .filter((path) => path.endsWith('.md'))
      .map((path) => readFileSync(join(folder, path), 'utf8')),
  );
  return [...tables.map(({ name }) => JSON.stringify(db.all(`SELECT * FROM "${name}"`))), ...texts].join('\n');
}

test('a key that the person writes to agents is kept in the vault alone, whichever way it goes', async () => {
  const { services, ways } = await company();
  for (const [at] of ways('').entries()) {
    const key = keyOf(at);
    const [method, params] = ways(key)[at]!;
    await callMethod(services, method as never, params() as never);
    expect((await services.secrets.holding(key)).length, method).toBe(1);
    expect(stored(services), method).not.toContain(key);
  }
});

test('an agent cannot fill the vault by writing', async () => {
  const { services, ways } = await company();
  const [method, params] = ways(keyOf(0))[1]!;
  await callMethod(services, method as never, params() as never, callers.agent(services.agents.list()[0]!.id));
  expect(services.secrets.list()).toEqual([]);
});
