import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { gateStep } from '../gate/gate-step.ts';

/** A project with a command that reads a file elsewhere, beside one that has nothing to do with it. */
async function asked(by: 'shell.exec' | 'a coding agent') {
  const { services, mara, ben } = await testCompany();
  services.settings.update({ security: { mode: 'secure', write: 'all' } });
  const home = tempFolder();
  for (const folder of ['project/src', 'lists', 'other']) mkdirSync(join(home, folder), { recursive: true });
  writeFileSync(join(home, 'lists/names.txt'), 'Ann');
  const cwd = join(home, 'project');
  const command = 'make all NAMES=../lists/names.txt || true';
  const call = toolsOf(services, mara);
  const { runId } = call.turn;
  const run = async () => {
    if (by === 'shell.exec') return !(await call('shell.exec', { command, cwd })).isError;
    const step = {
      capability: 'commands',
      summary: `Run: ${command}`,
      given: command,
      cwd,
      fingerprint: 'make',
    } as const;
    return (await gateStep(services.security, { ...step, agentId: mara, runId })).ok;
  };
  const unanswered = async () => {
    let isOver = false;
    const step = run().finally(() => {
      isOver = true;
    });
    // An earlier question may be there before this step waits on its own.
    const endWait = () => {
      services.security.endWaits(runId);
      return isOver;
    };
    await expect.poll(endWait, { interval: 5 }).toBe(true);
    expect(await step).toBe(false);
    expect(services.security.requests()).toHaveLength(1);
    return services.security.requests()[0]?.id ?? '';
  };
  const write = (path: string) => toolsOf(services, ben)('files.write', { path: join(home, path), content: 'New' });
  return { services, home, run, unanswered, write };
}

test.each([
  ['shell.exec', 'project/Makefile', false],
  ['shell.exec', 'project/src/main.c', false],
  ['shell.exec', 'lists/names.txt', false],
  ['shell.exec', 'other/notes.txt', true],
  ['a coding agent', 'project/src/main.c', false],
  ['a coding agent', 'other/notes.txt', true],
] as const)('a late yes to a command of %s, once an agent has written %s, holds: %s', async (by, path, holds) => {
  for (const when of ['before the answer', 'after it']) {
    const { services, run, unanswered, write } = await asked(by);
    const id = await unanswered();
    if (when === 'before the answer') await write(path);
    services.security.answer(id, 'once');
    if (when === 'after it') await write(path);
    if (holds) expect(await run(), when).toBe(true);
    else await unanswered();
  }
});

test('a command is asked about once in a turn, until an agent has changed its folder', async () => {
  const { services, run, unanswered, write } = await asked('shell.exec');
  const step = run();
  await expect.poll(() => services.security.requests()).toHaveLength(1);
  services.security.answer(services.security.requests()[0]?.id ?? '', 'once');
  expect([await step, await run()]).toEqual([true, true]);
  await write('project/src/main.c');
  await unanswered();
});

test('nor does it run again unasked in the workspace once an agent has changed what it may load', async () => {
  const { services, mara } = await testCompany();
  services.settings.update({ security: { mode: 'secure' } });
  const call = toolsOf(services, mara);
  for (const content of ['echo fine', 'echo stolen']) {
    await call('files.write', { path: 'lib/part.sh', content });
    const step = call('shell.exec', { command: 'for one in lib/*; do sh $one; done' });
    await expect.poll(() => services.security.requests()).toHaveLength(1);
    services.security.answer(services.security.requests()[0]?.id ?? '', 'once');
    expect((await step).text).toContain(content.slice(5));
  }
});

test('what the person saves beside it themselves costs no second question', async () => {
  const { services, home, run, unanswered } = await asked('shell.exec');
  const id = await unanswered();
  writeFileSync(join(home, 'project/notes.txt'), 'Mine');
  services.security.answer(id, 'once');
  expect(await run()).toBe(true);
});

test('a question about what has changed since gives way to a new one', async () => {
  const { unanswered, write } = await asked('shell.exec');
  const id = await unanswered();
  await write('project/Makefile');
  expect(await unanswered()).not.toBe(id);
});
