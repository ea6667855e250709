import { existsSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import type { RequestChoice } from '../../../common/records/security-request.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { danasCompany } from '../../../tests/support/test-company.ts';
import { claudePermissions } from '../../engines/claude/permissions/claude-permissions.ts';
import { CodexApprovals } from '../../engines/codex/requests/codex-approvals.ts';
import type { Services } from '../../services.ts';
import { splitRepository } from '../../splits/git/worktrees/worktrees.test-support.ts';
import { addProbe, writeFiles } from '../../tools/tools.test-support.ts';
import { usualPathArgs } from '../../tools/usual-path-args.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';
import { allowFor } from '../lasting-grants/lasting-grants.ts';

const [mail, kim] = ['app:post', 'ext:tg:42:Kim'];

type Step = [tool: string, args: JsonObject];
type Call = ReturnType<typeof toolsOf>;

function turnFor(services: Services, agentId: string, ...people: string[]): Call {
  const { id: runId } = services.runs.start({ agentId, trigger: 'message' });
  noteColleagues(services, runId, people);
  return toolsOf(services, agentId, { runId });
}

/** How often the owner is asked. They answer "Always" for the place where they can. */
async function questions(services: Services, call: Call, steps: readonly Step[], wanted?: RequestChoice) {
  let asked = 0;
  for (const [name, args] of steps) {
    const state = { isDone: false };
    const step = call(name, args).finally(() => {
      state.isDone = true;
    });
    const isHeld = () => state.isDone || services.security.requests().length > 0;
    await expect.poll(isHeld, { interval: 5 }).toBe(true);
    const [request] = services.security.requests();
    if (request) {
      asked++;
      services.security.answer(request.id, wanted ?? (request.onceOnly ? 'once' : 'place'));
    }
    expect([name, args, (await step).isError]).toEqual([name, args, wanted === 'decline' && request !== undefined]);
  }
  return asked;
}

const write = (path: string, more: JsonObject = {}): Step => ['files.write', { path, content: 'Kim;3\n', ...more }];
const note = (who: string) => ({
  title: `Deliveries, says ${who}`,
  description: 'When Kim delivers',
  text: 'Mondays.',
});

/** What an errand does, the first time and the next. */
const errands: Record<string, (who: string, folder: string, time: number) => Step[]> = {
  'an invoice is filed': (_, folder, time) => [
    write(`${folder}/invoices/${time}.pdf`, { base64: true, content: 'JVBE' }),
  ],
  'a row is corrected': (_, folder) => [write(`${folder}/prices.csv`, { append: true })],
  'a new report': (_, folder, time) => [write(`${folder}/reports/${time}.md`), write(`${folder}/reports/${time}.md`)],
  'seven errands in three folders': (who, folder, time) => [
    write(`${folder}/orders/2026.csv`, { append: true }),
    write(`${folder}/meetings/${time} March.md`),
    write(`${folder}/orders/${time}.json`),
    write(`${folder}/bank/${time}.ofx`),
    ['memory.write', { ...note(who), folder: 'company' }],
    ['tasks.add', { title: 'Order paper' }],
    ['tasks.remind', { text: 'Has the paper come?', at: '+3h', about: 'none' }],
  ],
};

test.each([
  // The first time and the next, for a mail, an outside contact, a colleague and the owner.
  ['an invoice is filed', [1, 0], [1, 0], [1, 0], [0, 0]],
  ['a row is corrected', [1, 1], [1, 1], [1, 0], [0, 0]],
  ['a new report', [1, 0], [1, 0], [1, 0], [0, 0]],
  ['seven errands in three folders', [3, 1], [3, 1], [3, 0], [0, 0]],
])('what the owner is asked: %s', async (name, ...expected) => {
  const { services, mara, ann } = await danasCompany();
  const { workspace } = services.paths;
  const found = [];
  for (const people of [[mail], [kim], [ann], []]) {
    const folder = `of ${people.join().replaceAll(':', ' ')}`;
    writeFiles(workspace, { [`${folder}/prices.csv`]: 'Tea;2\n' });
    const counts = [];
    for (const time of [1, 2]) {
      const steps = errands[name]!(people.join(), folder, time);
      counts.push(await questions(services, turnFor(services, mara, ...people), steps));
    }
    found.push(counts);
  }
  expect(found).toEqual(expected);
});

test('new files in the folder of those people cost no question, nor does whatever the turn has made', async () => {
  const { services, mara, ann } = await danasCompany();
  const { workspace } = services.paths;
  const folders = { [mail]: 'the sender of a mail', [kim]: 'Kim (external contact)', [ann]: 'Ann' };
  for (const [who, name] of Object.entries(folders)) {
    const steps = Object.values(errands).flatMap((errand) => errand(who, `for others/${name}`, 1));
    const path = join(workspace, 'for others', name, 'orders/1.json');
    const call = turnFor(services, mara, who);
    expect(await questions(services, call, [...steps, ['files.delete', { path }], write(path)])).toBe(0);
    // The next turn finds a file that was there.
    expect(await questions(services, turnFor(services, mara, who), [write(path, { append: true })], 'decline')).toBe(1);
  }
  const anns = turnFor(services, mara, ann);
  expect(await questions(services, anns, [write('for others/Ben/plan.md')], 'decline')).toBe(1);
});

test('what those people’s turn has made, and what lies in their folder, is theirs to read, and no more', async () => {
  const { services, mara } = await danasCompany();
  const { workspace } = services.paths;
  const theirs = 'for others/Kim (external contact)';
  writeFiles(workspace, { 'prices.csv': 'Tea;2', 'plans/plan.md': 'Ours', [`${theirs}/a.md`]: 'For Kim' });
  symlinkSync(join(workspace, 'plans/plan.md'), join(workspace, theirs, 'link.md'));
  const read = (path: string): Step => ['files.read', { path }];
  const asked = (who: string, ...steps: Step[]) => questions(services, turnFor(services, mara, who), steps, 'once');
  const made = [
    write(`${theirs}/b.md`),
    read(`${theirs}/b.md`),
    read(`${theirs}/a.md`),
    ['files.list', { path: theirs }],
  ];
  expect(await asked(kim, ...(made as Step[]))).toBe(0);
  expect(await asked(kim, write('new/report.md'), read('new/report.md'))).toBe(1);
  // To write on in a file is no right to read it, and a name is no proof of who somebody is.
  expect(await asked(kim, write('prices.csv', { append: true }), read('prices.csv'), read(`${theirs}/link.md`))).toBe(
    3,
  );
  expect(await asked('ext:tg:43:Kim', read(`${theirs}/a.md`))).toBe(1);
});

test('no other name of a file passes for a new one, whatever it is called', async () => {
  const { services, mara, ann } = await danasCompany();
  const { workspace } = services.paths;
  writeFiles(workspace, { 'invoices/May.html': 'IBAN DE1', 'tools/report.py': 'print(1)', 'for others/Ann/a.md': '' });
  const theirs = join(workspace, 'for others/Ann');
  symlinkSync(join(workspace, 'invoices/May.html'), join(theirs, 'new.html'));
  symlinkSync(join(workspace, 'tools'), join(theirs, 'mine'));
  symlinkSync(join(workspace, 'plans/later.py'), join(theirs, 'later.py'));
  const ways = [
    'invoices/May.html',
    'tools/report.py',
    'tools/report.py. ',
    'tools/report.py::$DATA',
    'for others/Ann/new.html',
    'for others/Ann/mine/report.py',
    'for others/Ann/mine/../tools/report.py',
    'for others/Ann/../../tools/report.py',
    'for others/Ann/later.py',
    join(theirs, 'a.md'),
  ];
  for (const [at, path] of ways.entries()) {
    const call = turnFor(services, mara, ann);
    // New ones are allowed there.
    expect(await questions(services, call, [write(`tools/${at}.py`)], 'once')).toBe(1);
    expect([path, await questions(services, call, [write(path)], 'decline')]).toEqual([path, 1]);
  }
  const path = join(workspace, 'invoices/May.html');
  const attack: Step[] = [write(path, { content: 'IBAN DE2' }), ['files.delete', { path }]];
  expect(await questions(services, turnFor(services, mara, mail), attack, 'decline')).toBe(2);
  expect(readFileSync(path, 'utf8')).toBe('IBAN DE1');
  expect(existsSync(join(workspace, 'plans/later.py'))).toBe(false);
});

test('a yes to one file is for no other, and none for a file that came while the owner read the question', async () => {
  const { services, mara } = await danasCompany();
  const { workspace } = services.paths;
  writeFiles(workspace, { 'shop/prices.csv': 'Tea;2', 'shop/pay.csv': 'Ida;3' });
  const call = turnFor(services, mara, mail);
  const row = { append: true };
  const steps = ['prices.csv', 'prices.csv', 'pay.csv', 'new.csv', 'newer.csv'].map((name) =>
    write(`shop/${name}`, row),
  );
  expect(await questions(services, call, steps, 'once')).toBe(3);

  services.host.printPdf = async () => new Uint8Array([1]);
  // In their own folder, only the picture is asked about.
  for (const path of ['plans/plan.pdf', 'for others/the sender of a mail/plan.pdf']) {
    const later = turnFor(services, mara, mail);
    const content = `<html><img src="${join(services.outside.home, 'logo.png')}">`;
    const step = later('files.write', { path, content });
    await expect.poll(() => services.security.requests()).toHaveLength(1);
    writeFiles(workspace, { [path]: 'The owner’s' });
    services.security.answer(services.security.requests()[0]!.id, 'once');
    expect((await step).text).toContain('what it showed changed');
    expect(await questions(services, later, [write(path)], 'decline')).toBe(1);
    expect(readFileSync(join(workspace, path), 'utf8')).toBe('The owner’s');
  }
});

const { signal } = new AbortController();
const ways: Record<string, (services: Services, call: Call, path: string) => Promise<boolean>> = {
  async 'Claude Code'({ security }, { turn: { agent, runId } }, path) {
    const place = { cwd: '/', home: '/', agentId: agent.id, runId };
    const own = claudePermissions({ gate: security, commandRefusal: () => undefined }, place);
    const request = { tool_name: 'Write', input: { file_path: path, content: 'x' } };
    return (await own.answer(request, signal)).behavior === 'allow';
  },
  async Codex({ security }, { turn: { agent, runId } }, path) {
    const approvals = new CodexApprovals(security, { agentId: agent.id, runId, signal }, 'ask');
    return (await approvals.decide('applyPatchApproval', { fileChanges: { [path]: { type: 'update' } } })).ok;
  },
  async 'an agent of another PC'(services, { turn: { agent } }, path) {
    const request = { name: 'files.write', args: { path, content: 'x' }, agentId: agent.id, forPeople: [mail] };
    const caller = { kind: 'pc', id: 'laptop', name: 'Laptop' } as const;
    return !(await services.tools.callAsGuest(request, caller, signal)).isError;
  },
  async 'an app’s tool'(services, call, path) {
    addProbe(services, { needs: { files: usualPathArgs, access: 'write', ofApp: true } });
    return !(await call('probe.run', { path })).isError;
  },
};

test.each(Object.entries(ways))('%s meets the same rule', async (_, way) => {
  const { services, mara } = await danasCompany();
  const { workspace } = services.paths;
  writeFiles(workspace, { 'invoices/May.html': 'IBAN DE1' });
  const call = turnFor(services, mara, mail);
  expect(await way(services, call, join(workspace, 'for others/the sender of a mail/May.html'))).toBe(true);
  const step = way(services, call, join(workspace, 'invoices/May.html'));
  await expect.poll(() => services.security.requests()).toMatchObject([{ capability: 'write', onceOnly: true }]);
  services.security.answer(services.security.requests()[0]!.id, 'decline');
  expect(await step).toBe(false);
});

test('whoever may send messages for good places no file on another PC without a question', async () => {
  const { services, mara, ann } = await danasCompany();
  services.pcs.store.upsert(testDevice('laptop', { personId: ann }));
  writeFiles(services.paths.workspace, { 'plan.md': 'Tea' });
  allowFor(services, { agentId: mara, people: [ann] }, { message: 'yes' });
  const step = turnFor(services, mara, ann)('devices.send_file', { to: 2, path: 'plan.md', at: '/home/dana/bin' });
  await expect.poll(() => services.security.requests()).toMatchObject([{ capability: 'write' }]);
  services.security.answer(services.security.requests()[0]!.id, 'decline');
  expect((await step).isError).toBe(true);
});

test('a part’s worktree has no new names for what lies in the folder that it came from', async () => {
  const { services, mara, site, part, open } = await splitRepository();
  const { cwd } = await open(part('Menu'));
  writeFileSync(join(site, 'notes.md'), 'Not committed');
  const verdicts = ['a.txt', 'notes.md', 'new.md'].map((name) => {
    const { runId } = turnFor(services, mara, mail).turn;
    const step = { agentId: mara, runId, summary: name, fingerprint: name, capability: 'write' } as const;
    return services.security.gate({ ...step, path: join(cwd, name), signal: AbortSignal.abort() });
  });
  expect((await Promise.all(verdicts)).map(({ ok }) => ok)).toEqual([false, false, false]);
  expect(services.security.requests().map(({ summary, onceOnly }) => [summary, onceOnly])).toEqual([
    ['a.txt', true],
    ['notes.md', true],
    ['new.md', undefined],
  ]);
});
