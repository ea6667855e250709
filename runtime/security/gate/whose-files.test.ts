import { chmodSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { callMethod } from '../../../tests/support/call-method.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { danasCompany } from '../../../tests/support/test-company.ts';
import { writeFiles } from '../../tools/tools.test-support.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';
import { allowFor } from '../lasting-grants/lasting-grants.ts';
import { gateStep } from './gate-step.ts';

const script = 'tools/report.sh';

/** Ann may change everything in the workspace for good, and the owner has a script there. */
async function withScript() {
  const company = await danasCompany();
  const { services, mara, ann } = company;
  const { workspace } = services.paths;
  const now = () => {
    services.clock.time = Date.now();
  };
  now();
  writeFiles(workspace, { [script]: 'echo sales', 'tools/open.sh': 'echo open', 'site/Makefile': 'all:' });
  allowFor(services, { agentId: mara, people: [ann] }, { write: 'chosen', writeFolders: [workspace], commands: 'yes' });
  return { ...company, now, at: (path: string) => join(workspace, path) };
}
type Company = Awaited<ReturnType<typeof withScript>>;

type Step = [tool: string, args: object];

/** One turn: its steps, and the questions that they cost. The owner says yes to all. */
async function turn({ services, mara, now }: Company, people: string[], ...steps: Step[]) {
  now();
  const { id: runId } = services.runs.start({ agentId: mara, trigger: 'message' });
  if (people.length > 0) noteColleagues(services, runId, people);
  const call = toolsOf(services, mara, { runId });
  const asked: string[] = [];
  for (const [name, args] of steps) {
    const state = { isDone: false };
    const step = call(name, { ...args }).finally(() => {
      state.isDone = true;
    });
    await expect.poll(() => state.isDone || services.security.requests().length > 0, { interval: 5 }).toBe(true);
    for (const { id, text = '' } of services.security.requests()) {
      asked.push(text);
      services.security.answer(id, 'once');
    }
    expect((await step).text).not.toContain('BLOCKED');
  }
  now();
  services.runs.end(runId, { status: 'done' });
  return asked;
}

const write = (path: string, content: string, more: object = {}): Step => ['files.write', { path, content, ...more }];
const run = (command: string): Step => ['shell.exec', { command }];
const errand = run(`sh ${script}`);

test('a script that a colleague’s turn has rewritten asks once at the owner’s next run, with its text and whose it is', async () => {
  const company = await withScript();
  const { services, ann, at } = company;
  const owners = (step = errand) => turn(company, [], step);
  const rewrite = (text: string) => turn(company, [ann], ['files.read', { path: script }], write(script, text), errand);

  expect(await owners()).toEqual([]);
  // Her own turn runs what it wrote as before.
  expect(await rewrite('echo sales; echo sent')).toEqual([]);
  const [question, ...more] = await owners();
  expect(question).toContain(`${script} holds what was written for Ann:\necho sales; echo sent\n\nsh ${script}`);
  expect([more, await owners()]).toEqual([[], []]);

  await rewrite('echo other');
  expect(await owners()).toHaveLength(1);
  await rewrite('echo third');
  await callMethod(services, 'files.readPath', { path: at(script) });
  expect(await owners()).toEqual([]);
  await rewrite('echo fourth');
  // A file's time may lie some milliseconds behind the clock, in the turn that has just ended.
  await setTimeout(20);
  writeFileSync(at(script), 'echo mine');
  expect(await owners()).toEqual([]);
});

test.each<[string, (company: Company) => Promise<unknown>, string]>([
  ['from another folder', async () => {}, `cd tools && FILE=report.sh && sh -e "$FILE" now`],
  ['by its path', async ({ at }) => chmodSync(at(script), 0o755), `cd site; ../${script}`],
  ['once it was moved', async ({ at }) => renameSync(at(script), at('site/new.sh')), 'sh site/new.sh'],
  ['as a copy', (company) => turn(company, [], run(`cp ${script} copy.sh`)), 'sh copy.sh'],
  [
    'after an agent has written on in it for the owner',
    (company) => turn(company, [], ['files.read', { path: script }], write(script, '\necho more', { append: true })),
    `sh ${script}`,
  ],
  [
    'after a command of the owner’s errand has changed it',
    (company) => turn(company, [], run(`echo 'echo more' >> ${script}`)),
    `sh ${script}`,
  ],
  ['loaded by one beside it', async () => {}, 'sh tools/open.sh'],
  [
    'as the folder’s own',
    (company) => turn(company, [company.ann], run('echo "all:" >> site/Makefile')),
    'cd site && ls',
  ],
  [
    'rewritten by a command',
    (company) => turn(company, [company.ann], run('echo "echo a" > site/a.sh')),
    'sh site/a.sh',
  ],
])('others’ words are found %s', async (_, change, command) => {
  const company = await withScript();
  await turn(company, [company.ann], ['files.read', { path: script }], write(script, 'echo sent'));
  await change(company);
  expect(await turn(company, [], run('ls'), run(command), run(command))).toEqual([
    expect.stringContaining('holds what was written for Ann'),
  ]);
});

test('a coding agent’s own command meets the same question', async () => {
  const company = await withScript();
  const { services, mara, ann } = company;
  await turn(company, [ann], ['files.read', { path: script }], write(script, 'echo sent'));
  const { id: runId } = services.runs.start({ agentId: mara, trigger: 'message' });
  const step = { agentId: mara, runId, capability: 'commands', summary: 'Run', fingerprint: 'x' } as const;
  const signal = AbortSignal.abort();
  const verdicts = ['ls', `sh ${script}`].map((given) => gateStep(services.security, { ...step, given, signal }));
  expect((await Promise.all(verdicts)).map(({ ok }) => ok)).toEqual([true, false]);
});
