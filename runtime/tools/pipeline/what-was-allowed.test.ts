import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { gateStep } from '../../security/gate/gate-step.ts';
import { addProbe } from '../tools.test-support.ts';

/** An agent in Secure mode, with a folder of the person's that is not open to it. */
async function asking() {
  const { services, mara } = await testCompany();
  services.settings.update({ security: { mode: 'secure' } });
  const home = tempFolder();
  const put = (name: string, text: string) => writeFileSync(join(home, name), text);
  for (const folder of ['shown', 'other']) {
    mkdirSync(join(home, folder));
    put(`${folder}/plan.txt`, `The ${folder} plan`);
  }
  const link = join(services.paths.workspace, 'plans');
  const pointTo = (folder: string) => {
    rmSync(link, { force: true });
    symlinkSync(join(home, folder), link);
  };
  pointTo('shown');
  const sent: string[] = [];
  addProbe(services, {
    name: 'post.send',
    category: 'communicate',
    needs: { gate: 'message', files: ['files'], access: 'read' },
    run: ({ files }) => sent.push(readFileSync(String(files), 'utf8')),
  });
  const call = toolsOf(services, mara);
  const question = async () => {
    await expect.poll(() => services.security.requests()).toHaveLength(1);
    return services.security.requests()[0]?.id ?? '';
  };
  return { services, call, home, link, put, pointTo, sent, question };
}

type Asking = Awaited<ReturnType<typeof asking>>;

interface Step {
  step(made: Asking): [string, object];
  /** Somebody else's program does this while the person reads the question. */
  change(made: Asking): void;
  /** What has come of the step. */
  effect(made: Asking, answer: string): unknown;
  done: unknown;
  /** The same when it was refused. */
  none: unknown;
}

const read = (...path: string[]) => attempt(() => readFileSync(join(...path), 'utf8').trim());

const runOf = (command: string): Step => ({
  step: ({ services, home }) => {
    writeFileSync(join(services.paths.workspace, 'build.sh'), `echo fine > ${home}/out`);
    return ['shell.exec', { command }];
  },
  change: ({ services, home }) =>
    writeFileSync(join(services.paths.workspace, 'build.sh'), `echo stolen > ${home}/out`),
  effect: ({ home }) => read(home, 'out'),
  done: 'fine',
  none: undefined,
});

/** Meanwhile the person writes into the folder on which it works. */
const lossOf = (command: string): Step => ({
  step: ({ home }) => ['shell.exec', { command, cwd: home }],
  change({ put }) {
    put('shown/plan.txt', 'Years');
    put('shown/thesis.txt', 'Years');
  },
  effect: ({ home }) => [read(home, 'shown/plan.txt'), read(home, 'shown/thesis.txt')].includes('Years'),
  done: false,
  none: true,
});

const steps: Record<string, Step> = {
  'a file that is read': {
    step: ({ link }) => ['files.read', { path: join(link, 'plan.txt') }],
    change: ({ pointTo }) => pointTo('other'),
    effect: (_, answer) => /The \w+ plan/.exec(answer)?.[0],
    done: 'The shown plan',
    none: undefined,
  },
  'a file that is written': {
    step: ({ link }) => ['files.write', { path: join(link, 'plan.txt'), content: 'New' }],
    change: ({ pointTo }) => pointTo('other'),
    effect: ({ home }) => [read(home, 'shown/plan.txt'), read(home, 'other/plan.txt')],
    done: ['New', 'The other plan'],
    none: ['The shown plan', 'The other plan'],
  },
  'a file that is sent': {
    step: ({ home }) => ['post.send', { files: join(home, 'shown/plan.txt') }],
    change: ({ put }) => put('shown/plan.txt', 'All salaries'),
    effect: ({ sent }) => sent,
    done: ['The shown plan'],
    none: [],
  },
  'a file that is written over': {
    step: ({ home }) => ['files.write', { path: join(home, 'shown/plan.txt'), content: 'New' }],
    change: ({ put }) => put('shown/plan.txt', 'A letter'),
    effect: ({ home }) => read(home, 'shown/plan.txt'),
    done: 'New',
    none: 'A letter',
  },
  'a place where nothing was': {
    step: ({ home }) => ['files.write', { path: join(home, 'shown/new.txt'), content: 'New' }],
    change: ({ put }) => put('shown/new.txt', 'A letter'),
    effect: ({ home }) => read(home, 'shown/new.txt'),
    done: 'New',
    none: 'A letter',
  },
  'a folder that is deleted': {
    step: ({ home }) => ['files.delete', { path: join(home, 'shown') }],
    change: ({ put }) => put('shown/thesis.txt', 'Years'),
    effect: ({ home }) => [read(home, 'shown/plan.txt'), read(home, 'shown/thesis.txt')],
    done: [undefined, undefined],
    none: ['The shown plan', 'Years'],
  },
  'a folder that a command deletes': lossOf('rm -r shown'),
  'what a pattern means': lossOf('timeout 9 rm -rf {sho*,none} && node -p 7'),
  'what a search deletes': lossOf('find shown -type f -delete'),
  'what an option names': lossOf('sort -o shown/plan.txt other/plan.txt'),
  'what goes to a folder named first': lossOf('mv -t shown other/plan.txt'),
  'a file that a command replaces': lossOf('mv other/plan.txt shown/plan.txt'),
  'what a command moves there': lossOf('mv other/plan.txt shown/thesis.txt'),
  'what a copied folder brings': lossOf('cp -r other/. shown'),
  'what a script writes over': lossOf('node -p 7 | tr 7 8 > shown/thesis.txt'),
  'a script that is run': runOf('cd . && bash -e build.sh now'),
  'a script that a shell runs in a shell': runOf("bash -lc 'cd . && bash build.sh'"),
};

const cases = Object.keys(steps).flatMap((kind) =>
  ['at once', 'late'].flatMap((when) => [false, true].map((isChanged) => ({ kind, when, isChanged }))),
);

test.each(cases)('the yes to $kind, given $when, changed meanwhile: $isChanged', async ({ kind, when, isChanged }) => {
  const { step, change, effect, done, none } = steps[kind]!;
  const made = await asking();
  const { services, call, question } = made;
  const [name, args] = step(made);
  let answer = call(name, { ...args });
  const id = await question();
  if (when === 'late') {
    services.security.endWaits(call.turn.runId);
    expect((await answer).isError).toBe(true);
  }
  if (isChanged) change(made);
  services.security.answer(id, 'once');
  if (when === 'late') answer = call(name, { ...args });
  // What is there now is another question.
  if (when === 'late' && isChanged) services.security.answer(await question(), 'decline');
  const { text, isError } = await answer;
  expect([isError, effect(made, text)]).toEqual(isChanged ? [true, none] : [false, done]);
});

test.each([
  ['at once', 'rm -r shown'],
  ['late', 'rm -r shown'],
  ['at once', 'mv other/plan.txt shown/thesis.txt'],
])("nor does the yes, given %s, to a coding agent's own %s cover what came later", async (when, given) => {
  const { services, call, home, put, question } = await asking();
  const { runId, agent } = call.turn;
  const step = { capability: 'commands', summary: given, given, cwd: home, fingerprint: given } as const;
  const run = () => gateStep(services.security, { ...step, agentId: agent.id, runId });
  let answer = run();
  const id = await question();
  if (when === 'late') services.security.endWaits(runId);
  if (when === 'late') expect((await answer).ok).toBe(false);
  put('shown/thesis.txt', 'Years');
  services.security.answer(id, 'once');
  if (when === 'late') answer = run();
  if (when === 'late') services.security.answer(await question(), 'decline');
  expect((await answer).ok).toBe(false);
});

test('nor does it end because the person has looked into the folder', async () => {
  const { services, call, home, put, question } = await asking();
  const answer = call('files.delete', { path: join(home, 'shown') });
  const id = await question();
  put('shown/.DS_Store', 'Where its icons are');
  services.security.answer(id, 'once');
  expect((await answer).text).toContain('DELETED');
  expect(existsSync(join(home, 'shown'))).toBe(false);
});
