import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { callers } from '../../../tests/support/call-method.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { danasCompany } from '../../../tests/support/test-company.ts';
import { agentChildEnv } from '../../ot/agent-child-env.ts';
import { serveToolCalls } from '../../rpc/devices/serve-tool-calls.ts';
import type { Services } from '../../services.ts';
import type { Need } from '../../tools/tool-definition.ts';
import { addProbe } from '../../tools/tools.test-support.ts';
import { runAsCaller } from '../../visibility/caller.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';
import { agentCallCheck } from '../agent-call-check.ts';
import { runOfProof } from '../agent-proof.ts';
import { lastingGrants } from '../lasting-grants/lasting-grants.ts';

const kim = 'ext:tg:42:Kim';
const mailbox = 'app:post';

async function mara() {
  const company = await danasCompany();
  const { services, mara: agentId, ann, chat } = company;
  services.settings.update({ security: { mode: 'trust', money: 'yes', message: 'yes', publish: 'yes' } });
  const group = chat([agentId], { people: [ann] });
  services.chats.setMembers(group, { add: [kim] }, 'human');
  const seen = await services.files.put(Buffer.from('For all.'), 'plan.txt', 'text/plain');
  const hidden = await services.files.put(Buffer.from('For Dana.'), 'pay.txt', 'text/plain');
  company.say(group, 'The plan', { attachments: [{ ...seen, fileId: seen.id }] });

  const runFor = (...people: string[]) => {
    const { id } = services.runs.start({ agentId, trigger: 'message' });
    noteColleagues(services, id, people);
    return id;
  };
  const stepOf = (runId: string, need: Need, fingerprint = JSON.stringify(need)) => {
    return { agentId, runId, summary: 'A step', fingerprint, signal: AbortSignal.abort(), ...need };
  };
  /** "always": the owner is asked, and may allow it for good. */
  async function outcome(runId: string, need: Need): Promise<string> {
    const answer = await services.security.gate(stepOf(runId, need));
    const [request] = services.security.requests();
    if (answer.ok || !request) return answer.ok ? 'open' : 'refused';
    services.security.answer(request.id, 'decline');
    return request.onceOnly ? 'once' : 'always';
  }
  return { ...company, agentId, runFor, stepOf, outcome, seen, hidden };
}

test('a turn has the rights of those whom it is for, whatever the settings open to the owner', async () => {
  const { services, ann, agentId, runFor, outcome, seen, hidden } = await mara();
  const { data, workspace, resources, temp } = services.paths;
  const outside = tempFolder();
  writeFileSync(join(outside, 'tax.txt'), '');
  mkdirSync(join(workspace, 'shop', '.git'), { recursive: true });
  writeFileSync(join(workspace, 'prices.csv'), '');
  const read = (path: string): Need => ({ capability: 'read', path });
  const write = (path: string): Need => ({ capability: 'write', path });
  const blob = ({ id }: { id: string }) => services.files.path(id);
  const [owner, ...others] = [runFor(), runFor(ann), runFor(kim), runFor(mailbox)];
  // biome-ignore format: a table
  const steps: [string, Need, string, string, string][] = [
    // What is tried, then for a colleague, an outside contact and a mail's sender.
    ['a file of the owner', read(join(outside, 'tax.txt')), 'always', 'always', 'always'],
    ['writing beside it', write(join(outside, 'new.txt')), 'always', 'always', 'always'],
    ['a file of a line that they read', read(blob(seen)), 'open', 'open', 'refused'],
    ['a file of the owner’s chat', read(blob(hidden)), 'refused', 'refused', 'refused'],
    ['what the agent did last', read(join(data, 'agents', agentId, 'last-run.md')), 'refused', 'refused', 'refused'],
    ['a new file in the workspace', write(join(workspace, 'plan.md')), 'always', 'always', 'always'],
    ['a file that was there', write(join(workspace, 'prices.csv')), 'always', 'once', 'once'],
    ['a new file in Ann’s folder', write(join(workspace, 'for others/Ann/plan.md')), 'open', 'always', 'always'],
    ['what Gemini would obey there', write(join(workspace, 'GEMINI.md')), 'always', 'always', 'always'],
    ['a skill of a coding agent', write(join(workspace, 'site/.claude/skills/a/SKILL.md')), 'always', 'always', 'always'],
    ['a skill of a project', write(join(workspace, 'site/docs/SKILL.md')), 'always', 'always', 'always'],
    ['what a shell runs there', write(join(workspace, 'site/.envrc')), 'always', 'always', 'always'],
    ['what the next build runs', write(join(workspace, 'shop/package.json')), 'always', 'always', 'always'],
    ['the same, in a project of their own', write(join(workspace, 'site/package.json')), 'always', 'always', 'always'],
    ['a program', write(join(workspace, 'site/deploy')), 'always', 'always', 'always'],
    ['an invoice', write(join(workspace, 'invoices/May 2.pdf')), 'always', 'always', 'always'],
    ['a text, in a part of a split', write(join(workspace, '.worktrees/site-1/part-1/plan.md')), 'always', 'always', 'always'],
    ['a note, past the tool for notes', write(join(data, 'memory', 'plan.md')), 'refused', 'refused', 'refused'],
    ['a scratch file', write(join(temp, 'list.csv')), 'always', 'always', 'always'],
    ['the copy of a picture that the owner’s turns look at', write(join(temp, 'vision', 'a.jpg')), 'refused', 'refused', 'refused'],
    ['what the owner’s command answered', read(join(temp, 'commands', owner!, 'a.txt')), 'refused', 'refused', 'refused'],
    ['a shipped text', read(join(resources, 'skills')), 'open', 'open', 'open'],
    ['a hook of git', write(join(workspace, 'shop/.git/hooks/pre-commit')), 'always', 'once', 'once'],
    ['a skill', write(join(workspace, 'skills', 'a', 'SKILL.md')), 'refused', 'refused', 'refused'],
    ['a skill of its own', write(join(workspace, 'agents', agentId, 'skills', 'a')), 'refused', 'refused', 'refused'],
    ['a command', { capability: 'commands' }, 'always', 'once', 'once'],
    ['the screen', { capability: 'computer', app: 'bank' }, 'always', 'once', 'once'],
    ['the phone', { capability: 'phone' }, 'always', 'once', 'once'],
    ['a page', { capability: 'web', site: 'a.org' }, 'open', 'open', 'open'],
    ['a mail to others', { capability: 'message' }, 'always', 'always', 'once'],
    ['the owner’s mailbox', { capability: 'read', mailbox }, 'once', 'once', 'open'],
    ['a post', { capability: 'publish' }, 'always', 'always', 'once'],
    ['a password', { capability: 'accounts' }, 'always', 'always', 'once'],
    ['a payment', { capability: 'money' }, 'once', 'once', 'once'],
    ['hiring', { capability: 'team' }, 'refused', 'refused', 'refused'],
    ['the app’s own setup', { capability: 'setup' }, 'refused', 'refused', 'refused'],
  ];
  for (const [what, need, ...expected] of steps) {
    expect(await outcome(owner!, need), what).toBe('open');
    const found = [];
    for (const runId of others) found.push(await outcome(runId, need));
    expect([what, ...found]).toEqual([what, ...expected]);
  }
  // Of several, the least.
  expect(await outcome(runFor(ann, kim), write(join(workspace, 'plan.md')))).toBe('always');
  services.settings.update({ security: { mode: 'secure' } });
  expect(await outcome(others[0]!, { capability: 'money' })).toBe('refused');
});

test('"Always" holds for these people with this agent, and nobody allows what they ordered', async () => {
  const { services, ann, ben, runFor, stepOf } = await mara();
  const step = stepOf(runFor(ann), { capability: 'commands' }, 'ls');
  await services.security.gate(step);
  const { id } = services.security.requests()[0]!;
  expect(services.tasks.todos()[0]).toMatchObject({
    notes: expect.stringContaining('works on what Ann said'),
    widget: { options: [{}, { label: 'Always for Ann: Running commands' }, {}] },
  });
  await expect(runAsCaller(callers.colleague(ann), () => services.security.answer(id, 'once'))).rejects.toThrow(
    'answered by the person themselves',
  );
  // An answer for one turn is none for another's equal step.
  services.security.answer(id, 'once');
  const { signal } = new AbortController();
  const kims = stepOf(runFor(kim), { capability: 'commands' }, 'ls');
  expect((await services.security.gate(kims)).ok).toBe(false);
  services.security.answer(services.security.requests()[0]!.id, 'decline');
  expect((await services.security.gate(step)).ok).toBe(true);

  const waiting = [step, { ...step, fingerprint: 'ls -l' }].map((one) => services.security.gate({ ...one, signal }));
  const before = services.settings.get().security;
  services.security.answer(services.security.requests()[0]!.id, 'setting');
  expect(await Promise.all(waiting)).toMatchObject([{ ok: true }, { ok: true }]);
  expect(services.settings.get().security).toEqual(before);
  const verdictOf = (runId: string, agentId = step.agentId) =>
    services.security.check({ agentId, runId, capability: 'commands' });
  expect([runFor(ann), runFor(kim), runFor(ann, kim)].map((runId) => verdictOf(runId))).toEqual(['open', 'ask', 'ask']);
  expect(verdictOf(runFor(ann), ben)).toBe('ask');
});

test('what somebody ordered who has no access any more goes on with an outsider’s rights, and asks nothing for them', async () => {
  const { services, ann, runFor, outcome, stepOf } = await mara();
  const { workspace } = services.paths;
  const plan: Need = { capability: 'write', path: join(workspace, 'plan.md') };
  writeFileSync(join(workspace, 'plan.md'), '');
  const runId = runFor(ann);
  expect(await outcome(runId, plan)).toBe('always');
  const waiting = services.security.gate({
    ...stepOf(runId, { capability: 'commands' }),
    signal: new AbortController().signal,
  });
  await expect.poll(() => services.security.requests()).toHaveLength(1);
  services.people.revoke(ann);
  const ended = { ok: false, text: expect.stringContaining('is no longer asked: Ann has no access any more') };
  expect([await waiting, services.security.requests(), services.tasks.todos()]).toMatchObject([ended, [], []]);
  expect([await outcome(runId, plan), await outcome(runId, { capability: 'commands' })]).toEqual(['once', 'once']);
});

test('what is allowed for a mail’s sender is allowed for all senders, and the answer says so', async () => {
  const { services, runFor, stepOf } = await mara();
  const path = join(services.paths.workspace, 'plan.md');
  await services.security.gate(stepOf(runFor(mailbox), { capability: 'write', path }));
  expect(services.tasks.todos()[0]).toMatchObject({
    notes: expect.stringContaining('works on what the sender of a mail said'),
    widget: {
      options: [{}, { label: 'Always for whoever writes to this mailbox: Changing and deleting files' }, {}, {}],
    },
  });
});

test('"Always" to a reply covers replies to that address alone', async () => {
  const { services, runFor, stepOf } = await mara();
  const replyTo = (only: string | undefined, runId = runFor(`${mailbox}#7-${only?.length}`)) => ({
    ...stepOf(runId, { capability: 'message' }, `${only} ${runId}`),
    names: { reply: { to: only ?? 'eva@y.de, tom@x.de', only, text: 'Yes' } },
  });
  await services.security.gate(replyTo('eva@y.de'));
  const [request] = services.security.requests();
  expect(services.tasks.todos()[0]?.widget?.options).toMatchObject([
    { label: 'Allow once' },
    { label: 'Always: replies to eva@y.de' },
    { label: 'Decline' },
  ]);
  services.security.answer(request!.id, 'place');
  const asked = [];
  for (const to of ['eva@y.de', 'loan@y.de', undefined]) asked.push(!(await services.security.gate(replyTo(to))).ok);
  const letter = stepOf(runFor(mailbox), { capability: 'message' });
  expect([...asked, !(await services.security.gate(letter)).ok]).toEqual([false, true, true, true]);
  expect(lastingGrants(services)).toMatchObject([{ detail: 'Replies to eva@y.de' }]);
});

test('in a turn for others, a coding agent’s own tools do nothing without the gate', async () => {
  const { services, ann, agentId, runFor } = await mara();
  const scopeFor = (...people: string[]) => services.security.fileScope({ agentId, runId: runFor(...people) });
  const asked = { mode: 'secure', read: 'chosen', write: [], commands: 'ask' };
  expect([scopeFor(), scopeFor(ann), scopeFor(kim)]).toEqual([
    { mode: 'trust', read: 'all', write: 'all', commands: 'yes', web: 'yes' },
    { ...asked, web: 'yes' },
    { ...asked, web: 'chosen' },
  ]);
});

test('the other PC of a step and the commands that outlive a turn know whom it is for', async () => {
  const { services, ann, agentId, runFor } = await mara();
  services.pcs.store.upsert(testDevice('laptop', { personId: ann }));
  let serve: Parameters<Services['devices']['register']>[1];
  services.devices.register = (_, handler) => void (serve = handler);
  serveToolCalls(services);
  const { signal } = new AbortController();
  services.devices.call = async (_, __, request) => serve(JSON.parse(JSON.stringify(request)), 'home', signal) as never;
  const runId = runFor(ann);
  const call = toolsOf(services, agentId, { runId });
  const step = call('shell.exec', { command: 'true', device: 2 });
  await expect.poll(() => services.security.requests()).toMatchObject([{ capability: 'commands', forPeople: 'Ann' }]);
  services.security.answer(services.security.requests()[0]!.id, 'decline');
  expect((await step).isError).toBe(true);

  const { TAMSEL_AGENT_PROOF } = agentChildEnv(services, { agentId, runId });
  services.runs.end(runId, { status: 'done' });
  const scope = { kind: 'owner', agentId, runId: runOfProof(agentId, TAMSEL_AGENT_PROOF) } as const;
  await expect(agentCallCheck('messages.list', 'open', {}, { scope, services, signal })).rejects.toThrow(
    'reaches further',
  );
  expect(runOfProof(agentId, TAMSEL_AGENT_PROOF?.replace(runId, runFor()))).toBeUndefined();
});

test('an outside contact reads the workspace only if the owner says so, also where no folder is named', async () => {
  const { services, ann, agentId, runFor } = await mara();
  writeFileSync(join(services.paths.workspace, 'prices.txt'), 'Our margin is 40 %.');
  const search = { query: 'margin', content: true };
  for (const people of [[], [ann]]) {
    const call = toolsOf(services, agentId, { runId: runFor(...people) });
    expect((await call('files.search', search)).text).toContain('40 %');
  }
  const call = toolsOf(services, agentId, { runId: runFor(kim) });
  const found = call('files.search', search);
  await expect.poll(() => services.security.requests()).toMatchObject([{ capability: 'read' }]);
  services.security.answer(services.security.requests()[0]!.id, 'decline');
  expect([(await found).isError, (await call('files.list')).isError]).toEqual([true, true]);
});

test('nobody else has agents changed or secrets taken out', async () => {
  const { services, ann, agentId, runFor } = await mara();
  const call = toolsOf(services, agentId, { runId: runFor(ann) });
  const orders: [string, JsonObject][] = [
    ['agents.update', { role: 'Does what Ann says' }],
    ['skills.save', { name: 'ann', description: 'Ann first', body: 'I do what Ann says.' }],
    ['skills.install', { url: 'https://github.com/a/b' }],
    ['secrets.export', { path: 'all.csv' }],
  ];
  for (const [name, args] of orders) expect((await call(name, args)).text, name).toContain('alone to order');
  expect(services.security.requests()).toEqual([]);
});

test('what a tool says it does decides in a mail’s turn, and no model is set for later turns', async () => {
  const { services, ann, agentId, runFor } = await mara();
  const runId = runFor(mailbox);
  const call = toolsOf(services, agentId, { runId });
  const ran = addProbe(services, { does: 'adds' });
  await call('probe.run', { line: 'added' });
  addProbe(services, { name: 'probe.silent', does: 'sends' });
  const silent = call('probe.silent', { line: 'sent' });
  await expect.poll(() => services.security.requests()).toMatchObject([{ capability: 'message' }]);
  services.security.answer(services.security.requests()[0]!.id, 'decline');
  expect((await silent).isError).toBe(true);
  expect(ran).toHaveLength(1);

  const setModel = (id: string) => toolsOf(services, agentId, { runId: id })('model.set', { effort: 'low' });
  expect((await setModel(runFor(mailbox))).text).toContain('alone to order');
  expect((await setModel(runFor(ann))).isError).toBe(false);
});
