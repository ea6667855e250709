import { readFileSync, statSync } from 'node:fs';
import { expect, test } from 'vitest';
import { callers, callMethod } from '../../tests/support/call-method.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { databaseFile } from './data-paths.ts';

const refused = "running company's database";

// Only Linux tells which locks a process holds.
test.runIf(process.platform === 'linux').each([
  ['secrets.import', {}, refused],
  ['files.write', { content: 'x' }, refused],
  ['files.writePath', { text: 'x' }, refused],
  ['shell.exec', { command: 'echo secret://ci > /dev/null; ls ostrel.db' }, 'ostrel.db'],
])('%s leaves the running database its lock', async (name, args, answer) => {
  const { services, ben, chat } = await testCompany();
  services.settings.update({ security: { mode: 'trust' } });
  // While a command runs for a colleague, the gate looks into all files that are written.
  services.kv.set('files-being-written', 'run ', { people: ['dana'], from: 0 }, 0);
  const { data } = services.paths;
  const path = databaseFile({ data });
  const isLocked = () => readFileSync('/proc/locks', 'utf8').includes(`:${statSync(path).ino} `);
  expect(isLocked()).toBe(true);
  const call = toolsOf(services, ben, { conversationId: chat([ben]) });
  const step =
    name === 'files.writePath'
      ? callMethod(services, name, { path, ...args }, callers.agent(ben)).catch(String)
      : call(name, name === 'shell.exec' ? { cwd: data, ...args } : { path, ...args }).then(({ text }) => text);
  expect(await step).toContain(answer);
  expect(isLocked()).toBe(true);
});
