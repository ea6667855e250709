import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { humanId } from '../../common/ids.ts';
import { lostAnswers } from '../../common/methods/changing-methods.ts';
import { callMethod } from '../../tests/support/call-method.ts';
import { testTurns } from '../../tests/support/test-turns.ts';
import { argumentsFor } from '../../tests/support/tool-arguments.ts';
import { buildRpcRegistry } from './registrars.ts';

/** A line names itself (`clientId`), and each voice that did not come up is told of. */
const maySayAgain = ['calls.voiceMiss', 'messages.send'];

/** What no words of a schema stand for. */
const whole = {
  'secrets.import': { text: 'name,password,kind,number,expiry\nVisa,,card,4111111111111111,12/30' },
};

test('what makes a second thing when it is called again is named, so that a press whose answer was lost makes one', async () => {
  const { services, mara, chat } = await testTurns();
  const room = chat([mara]);
  const task = services.tasks.create({ title: 'Tea', assigneeKind: 'human', createdBy: humanId }).id;
  const tables = services.db.all("SELECT name FROM sqlite_schema WHERE type = 'table' AND sql NOT LIKE '%VIRTUAL%'");
  const { home } = services.outside;
  const made = () =>
    [
      ...tables.map(({ name }) => services.db.get(`SELECT count(*) AS n FROM ${name}`)?.n),
      readdirSync(home, { recursive: true }).length,
      readdirSync(services.paths.data, { recursive: true }).length,
    ].join();
  const registry = buildRpcRegistry();
  const making = new Set<string>();
  // The others change what this PC is, and the company with it.
  for (const method of registry.methods().filter((name) => !/^(companies|devices|remote|repair|system)\./.test(name))) {
    const ids = {
      conversation: room,
      chat: room,
      agent: mara,
      task,
      id: /^(tasks|todos)\./.test(method) ? task : mara,
    };
    const some = argumentsFor({ inputSchema: registry.ruleOf(method)?.params ?? {} }, ids);
    for (const given of [
      ...some,
      ...Object.entries(whole).flatMap(([name, params]) => (name === method ? params : [])),
    ]) {
      const press = () => callMethod(services, method, given).catch(() => {});
      await press();
      const before = made();
      await press();
      if (made() !== before) making.add(method);
    }
  }
  expect([...making]).toContain('tasks.create');
  const unnamed = [...making].filter((method) => !['once', 'secret'].includes(lostAnswers[method] ?? ''));
  expect(unnamed).toEqual(maySayAgain);
});
