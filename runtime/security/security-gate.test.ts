import { mkdirSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { OstrelError } from '../../common/errors.ts';
import { humanId } from '../../common/ids.ts';
import { scheduleSource } from '../../common/origin.ts';
import type { SecuritySettings } from '../../common/security/security-settings.ts';
import { callers, callMethod } from '../../tests/support/call-method.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { danasCompany } from '../../tests/support/test-company.ts';
import { runAsCaller } from '../visibility/caller.ts';
import { noteColleagues } from '../visibility/colleague-turn.ts';
import { securityChanges } from './changes/security-changes.ts';
import type { GateRequest } from './gate/gate-request.ts';
import { SecurityGate } from './security-gate.ts';

async function secureCompany(security: Partial<SecuritySettings> = {}) {
  const company = await danasCompany();
  const { services, ben } = company;
  services.settings.update({ security: { mode: 'secure', ...security } });
  const chatId = company.chat([ben]);
  const step = (more: Partial<GateRequest> = {}): GateRequest => ({
    agentId: ben,
    runId: undefined,
    capability: 'commands',
    summary: 'Run  ls',
    fingerprint: 'ls',
    chatId,
    ...more,
  });
  return {
    ...company,
    chatId,
    step,
    ask: (more?: Partial<GateRequest>) => services.security.gate(step(more)),
    /** A step that has stopped waiting by the time the person looks. */
    askLate: (more?: Partial<GateRequest>) => services.security.gate(step({ ...more, signal: AbortSignal.abort() })),
    answer: (choice: string, taskId = services.tasks.todos()[0]!.id) =>
      services.tasks.answer({ taskId, answer: { choice }, by: humanId }),
    notes: () => company.takeWakes(ben).map(({ note }) => note),
    lines: () => services.chats.messages(chatId).flatMap(({ body }) => (body.startsWith('Blocked') ? body : [])),
  };
}

test('two equal steps wait on one to-do, and one "Allow once" runs one of them', async () => {
  const { services, ask, answer, notes } = await secureCompany();
  const steps = [ask(), ask()];
  expect(services.tasks.todos()).toMatchObject([
    {
      title: 'Ben asks: Run ls',
      notes: expect.stringMatching(/^Secure mode is on for /),
      widget: { options: [{ label: 'Allow once' }, { label: 'Always: Running commands' }, { label: 'Decline' }] },
    },
  ]);
  expect(answer('once')).toMatchObject({ status: 'done', result: { summary: 'Allow once' } });
  expect(await Promise.all(steps)).toMatchObject([
    { ok: true, note: `This step waited for Dana's permission and ran after Dana clicked "Allow once".` },
    { ok: false, text: expect.stringContaining('that one time went to the same step running alongside this one') },
  ]);
  expect([notes(), services.security.requests()]).toEqual([[], []]);
  void ask();
  expect(services.security.requests()).toHaveLength(1);
});

test('a late "Allow once" wakes the agent and holds for that agent and step, once, for a day', async () => {
  const { services, step, askLate, answer, notes, ida } = await secureCompany();
  expect(await new SecurityGate(services, 0).gate(step({ fingerprint: 'other' }))).toMatchObject({
    text: expect.stringMatching(
      /^BLOCKED – not executed\. Why: Secure mode holds "Running commands".* not answered yet/,
    ),
  });
  const allowLate = async () => {
    await askLate();
    services.security.answer(services.security.requests().find(({ agentId }) => agentId !== ida)!.id, 'once');
  };
  answer('decline');
  await allowLate();
  expect(notes()).toEqual(['Dana answered my request "Run ls": Allow once. The same step goes through now – once.']);
  expect((await askLate({ agentId: ida })).ok).toBe(false);
  expect(await askLate()).toMatchObject({ ok: true, note: expect.stringContaining('earlier') });
  expect((await askLate()).ok).toBe(false);
  await allowLate();
  services.clock.advance(86_400_001);
  expect((await askLate()).ok).toBe(false);
});

test('what waited for an answer goes with the turn that the person stops, and stays when another end cuts it off', async () => {
  const { services, ask } = await secureCompany();
  for (const stopKind of ['shutdown', 'human'] as const) {
    const turn = new AbortController();
    const waiting = ask({ signal: turn.signal });
    turn.abort(new OstrelError('cancelled', 'Stopped', { details: { stopKind } }));
    expect((await waiting).ok).toBe(false);
    const left = stopKind === 'human' ? 0 : 1;
    expect([services.security.requests(), services.tasks.todos()].map(({ length }) => length)).toEqual([left, left]);
  }
});

test('an agent is not woken for a step that ran in the same chat before', async () => {
  const { askLate, answer, notes } = await secureCompany();
  await askLate();
  answer('once');
  await askLate();
  expect(notes()).toEqual([]);
  await askLate();
  answer('setting');
  await askLate({ chatId: 'elsewhere' });
  expect(notes()).toHaveLength(1);
});

test('an "Always" to commands lets them run in any folder', async () => {
  const { services, step, answer } = await secureCompany();
  const run = () => {
    const [cwd, signal] = ['/srv/shop', AbortSignal.abort()];
    return services.security.gateAll([step({ cwd, signal }), step({ capability: 'read', path: cwd, cwd, signal })]);
  };
  expect((await run()).ok).toBe(false);
  answer('setting');
  expect((await run()).ok).toBe(true);
});

test('requests and grants survive a restart', async () => {
  const { services, step, askLate, answer } = await secureCompany();
  await askLate({ fingerprint: 'granted' });
  answer('once');
  await askLate();
  services.security = new SecurityGate(services);
  expect((await askLate({ fingerprint: 'granted' })).ok).toBe(true);
  const waiting = services.security.gate(step());
  expect(services.tasks.todos()).toHaveLength(1);
  answer('once');
  expect((await waiting).ok).toBe(true);
});

test('switching to Trust AI releases what waits, but not what that mode asks too', async () => {
  const { services, ask, askLate, notes } = await secureCompany({ message: 'ask' });
  const waiting = ask();
  const todo = services.tasks.todos()[0]!;
  for (const name of ['a', 'b']) await askLate({ summary: name, fingerprint: name });
  await askLate({ capability: 'message', fingerprint: 'mail' });
  services.settings.update({ security: { mode: 'trust' } });
  expect(await waiting).toMatchObject({
    ok: true,
    note: expect.stringContaining("Dana's security settings allowed it"),
  });
  expect(services.tasks.get(todo.id)).toMatchObject({ status: 'done', result: { summary: 'Trust AI allows it' } });
  expect(notes()).toEqual([expect.stringMatching(/Trust AI mode now allows "a", "b" – held .* I do them now\.$/)]);
  expect(services.security.requests()).toMatchObject([{ capability: 'message' }]);
});

test('"Always" opens just what it names, in the person’s name, and lets equal needs through', async () => {
  const { services, ask, answer } = await secureCompany({ web: 'ask', computer: 'ask' });
  const folder = tempFolder();
  const cases: [Partial<GateRequest>, string, Partial<SecuritySettings>][] = [
    [{ capability: 'web', site: 'WWW.Example.org' }, 'place', { web: 'chosen', webDomains: ['example.org'] }],
    [{ capability: 'computer', app: 'Paint.EXE' }, 'place', { computer: 'chosen', computerApps: ['paint'] }],
    [{ capability: 'write', path: join(folder, 'a') }, 'place', { writeFolders: [folder], readFolders: [folder] }],
    [{ capability: 'read', path: '/etc/hosts' }, 'setting', { read: 'all' }],
  ];
  for (const [need, choice, opened] of cases) {
    const before = services.settings.get().security;
    const steps = [ask(need), ask({ ...need, fingerprint: 'another' })];
    answer(choice);
    expect(await Promise.all(steps)).toMatchObject([{ ok: true }, { ok: true }]);
    expect(services.settings.get().security).toEqual({ ...before, ...opened });
    expect(securityChanges(services.kv)[0]?.by).toEqual({ kind: 'person', name: 'Dana' });
  }
  expect(services.security.openApps()).toEqual(['paint']);
  services.clock.advance(120_001);
  expect(services.security.openApps()).toEqual([]);
  void ask({ capability: 'write', path: '/in-the-root' });
  expect(() => answer('place')).toThrow('This request names no place.');
});

test('a declined and a closed step leave a line in the chat, and no stored secret', async () => {
  const { services, ask, answer, lines } = await secureCompany();
  await services.secrets.save({ id: 'sec_key', label: 'Key', kind: 'token', value: 'hunter2-hunter2' });
  const declined = ask({ summary: 'Run hunter2-hunter2' });
  expect(answer('decline')).toMatchObject({ status: 'dropped', title: 'Ben asks: Run secret://sec_key' });
  expect(await declined).toMatchObject({ ok: false, text: expect.stringContaining('Dana declined "Run secret://') });
  expect(await ask({ capability: 'money', summary: 'Pay' })).toMatchObject({
    text: expect.stringMatching(/Spending money is closed .* Trust AI mode does not close it\..* Nothing of this step/),
  });
  expect(lines()).toEqual([
    'Blocked: Ben – "Run secret://sec_key" did not run (Dana declined it).',
    expect.stringMatching(/^Blocked: Ben – "Pay" did not run \(Spending money is closed on .* in Secure mode\)\.$/),
  ]);
});

test('a payment that waited is not made when Secure mode came on meanwhile', async () => {
  const { services, ask, answer } = await secureCompany({ mode: 'trust', money: 'ask' });
  const payment = ask({ capability: 'money' });
  services.settings.update({ security: { mode: 'secure' } });
  answer('once');
  expect((await payment).ok).toBe(false);
});

test('a step with several needs is one question, which says all that a yes opens', async () => {
  const { services, ben, step, answer } = await secureCompany();
  const folder = realpathSync(tempFolder());
  const signal = AbortSignal.abort();
  const needs = [
    step({ fingerprint: 'x:commands', signal }),
    step({ capability: 'read', path: join(folder, 'a'), fingerprint: 'x:read', signal }),
    step({ capability: 'read', path: join(folder, 'b'), fingerprint: 'x:read', signal }),
  ];
  const ask = async () => (await services.security.gateAll(needs)).ok;
  expect((await services.security.gateAll([...needs, step({ capability: 'money' })])).ok).toBe(false);
  expect([services.security.requests(), await ask()]).toEqual([[], false]);
  expect(services.tasks.todos()).toMatchObject([
    {
      notes: expect.stringMatching(/^It needs: Running commands \+ Reading files in .*\. Secure mode is on/),
      widget: {
        options: [
          { label: 'Allow once' },
          { label: 'Always: Running commands + Reading files' },
          { label: `Always: Running commands + Reading files in ${folder}` },
          { label: 'Decline' },
        ],
      },
    },
  ]);
  // Part of it is no leave for the step.
  services.settings.update({ security: { commands: 'yes' } });
  await new Promise(setImmediate);
  expect(services.security.requests()).toHaveLength(1);
  services.settings.update({ security: { commands: 'ask' } });
  answer('once');
  expect([await ask(), await ask()]).toEqual([true, false]);
  answer('place');
  expect(services.settings.get().security).toMatchObject({ commands: 'yes', readFolders: [folder] });
  expect(services.security.check({ agentId: ben, runId: undefined, capability: 'read', path: '/etc/hosts' })).toBe(
    'ask',
  );
});

describe('thirty notes in a folder', () => {
  const notes = Array.from({ length: 30 }, (_, n) => `${n}.md`);

  async function errand() {
    const company = await secureCompany();
    const { services, ben, chatId, step } = company;
    const folder = realpathSync(tempFolder());
    const newTurn = () => services.runs.start({ agentId: ben, trigger: 'message', conversationId: chatId }).id;
    const turn = { runId: newTurn() };
    const read = (name: string, more: Partial<GateRequest> = {}) => {
      const path = join(folder, name);
      const file = { capability: 'read', path, summary: `Read ${name}`, fingerprint: name, series: true } as const;
      return services.security.gate(step({ ...file, ...turn, ...more }));
    };
    const late = (name: string, more: Partial<GateRequest> = {}) =>
      read(name, { ...more, signal: AbortSignal.abort() });
    return { ...company, folder, turn, newTurn, read, late, asked: () => services.security.requests().length };
  }

  test.each([
    ['once', true],
    ['decline', false],
  ])('bring one question, and "%s" holds until the turn ends', async (choice, ok) => {
    const { services, read, answer, asked, late, turn, newTurn } = await errand();
    const together = notes.slice(0, 10).map((name) => read(name));
    expect([asked(), services.tasks.todos()[0]?.notes]).toEqual([1, expect.stringContaining('reading more files in')]);
    answer(choice);
    const results = await Promise.all(together);
    for (const name of notes.slice(10)) results.push(await read(name));
    expect(results.map((result) => result.ok)).toEqual(notes.map(() => ok));
    expect(asked()).toBe(0);
    turn.runId = newTurn();
    expect([(await late('31.md')).ok, asked()]).toEqual([false, 1]);
  });

  test('and the folder that holds them need one answer, whichever is read first', async () => {
    const { services, folder, turn, newTurn, read, answer, asked, step } = await errand();
    const list = () => {
      const needs = { capability: 'read', path: folder, isFolder: true, series: true } as const;
      return services.security.gate(step({ ...needs, summary: 'List the notes', fingerprint: 'list', ...turn }));
    };
    const together = [list(), read('1.md')];
    expect(asked()).toBe(1);
    answer('once');
    expect((await Promise.all(together)).map(({ ok }) => ok)).toEqual([true, true]);

    turn.runId = newTurn();
    const again = [read('1.md'), list()];
    const [, listing] = services.security.requests();
    expect(listing).toMatchObject({ summary: 'List the notes' });
    services.security.answer(listing!.id, 'once');
    expect((await Promise.all(again)).map(({ ok }) => ok)).toEqual([true, true]);
    expect([asked(), services.tasks.todos()]).toEqual([0, []]);
  });

  test('are all read once a late yes has come', async () => {
    const { late, answer, notes: wakes, asked, turn, newTurn } = await errand();
    for (const name of notes) await late(name);
    expect(asked()).toBe(1);
    answer('once');
    turn.runId = newTurn();
    const results = [];
    for (const name of notes.toReversed()) results.push((await late(name)).ok);
    expect(results).toEqual(notes.map(() => true));
    // The turn that they ran in leaves nothing for one of its own.
    expect(wakes()).toEqual([]);
  });

  test('and one more for all folders below, which names them', async () => {
    const { services, read, answer, folder, late } = await errand();
    for (const [name, covered] of [
      ['0.md', `reading more files in ${folder} itself too`],
      ['2025/1.md', `reading more files in ${folder} and its folders too`],
    ] as const) {
      const reading = read(name);
      expect(services.tasks.todos()[0]?.notes).toContain(covered);
      answer('once');
      expect((await reading).ok).toBe(true);
    }
    const results = [];
    for (const name of ['2026/2.md', '2025/may/3.md', '.keys/id', '2025/.keys/id']) results.push((await late(name)).ok);
    expect(results).toEqual([true, true, false, false]);
  });

  test('and a late yes for all folders below is for them too', async () => {
    const { read, answer, late, turn, newTurn, asked } = await errand();
    const first = read('0.md');
    answer('once');
    expect([(await first).ok, (await late('2025/1.md')).ok]).toEqual([true, false]);
    answer('once');
    turn.runId = newTurn();
    const results = [];
    for (const name of ['2025/1.md', '2026/2.md', '0.md']) results.push((await late(name)).ok);
    expect([results, asked()]).toEqual([[true, true, true], 0]);
  });

  test('and what a search finds below, but nothing hidden, nor anything below the home folder', async () => {
    const { services, folder, turn, newTurn, read, answer, late } = await errand();
    const search = (path: string) => read('', { path, isFolder: true, isDeep: true, fingerprint: 'search' });
    const searching = search(folder);
    expect(services.tasks.todos()[0]?.notes).toContain(`reading more files in ${folder} and its folders too`);
    answer('once');
    expect((await searching).ok).toBe(true);
    const found = async (...names: string[]) => Promise.all(names.map(async (name) => (await late(name)).ok));
    expect(await found('1.md', '2025/may/3.md')).toEqual([true, true]);
    const searched = turn.runId;

    turn.runId = newTurn();
    services.outside.home = folder;
    const atHome = search(folder);
    answer('once');
    expect((await atHome).ok).toBe(true);
    expect(await found('1.md', 'letters/3.md')).toEqual([true, false]);
    turn.runId = searched;
    expect(await found('.keys/id', '2025/.netrc')).toEqual([false, false]);
  });

  test('on another PC open none of the folders below, and a question promises none', async () => {
    const { services, read, answer } = await errand();
    const there = { elsewhere: 'attic' };
    for (const name of ['0.md', '2025/1.md', '2025/may/2.md']) {
      const reading = read(name, there);
      expect(services.tasks.todos()[0]?.notes).toContain(' itself too');
      answer('once');
      expect((await reading).ok).toBe(true);
    }
  });

  test('in one whose name tells of more open no more', async () => {
    const { read, answer, late } = await errand();
    for (const name of ['notes and its folders', 'notes (attic)', 'notes with its folders']) {
      const reading = read(`${name}/0.md`);
      answer('once');
      expect((await reading).ok).toBe(true);
    }
    expect((await late('notes/0.md')).ok).toBe(false);
    expect((await late('notes/0.md', { elsewhere: 'attic' })).ok).toBe(false);
  });

  test.each<[string, string, Partial<GateRequest>]>([
    ['a hidden file beside them', '.netrc', {}],
    ['a file deeper down', 'keys/id', {}],
    ['all that lies there', '', {}],
    ['a change', '1.md', { capability: 'write' }],
    ['a command', '1.md', { series: undefined }],
    ['a step that shows more', '1.md', { about: 'It would enter a prompt.' }],
    ['a step for somebody else', '1.md', { runId: 'run_of_another_turn' }],
  ])('are no leave for %s', async (_, name, more) => {
    const { read, answer, asked, folder } = await errand();
    mkdirSync(join(folder, 'keys'));
    const first = read('0.md');
    answer('once');
    expect((await first).ok).toBe(true);
    expect([(await read(name, { ...more, signal: AbortSignal.abort() })).ok, asked()]).toEqual([false, 1]);
  });
});

test('an answer that is taken back or used up lets nothing more through', async () => {
  const { services, step, answer } = await secureCompany({ mode: 'trust', money: 'ask', message: 'ask' });
  const signal = AbortSignal.abort();
  const tool = { id: 'post', key: 'k', offered: 'o', name: '"Send" of Post' };
  const needs = [
    step({ capability: 'money', tool, fingerprint: 'x:money', signal }),
    step({ capability: 'message', fingerprint: 'x:message', signal }),
  ] as const;
  const ask = async () => (await services.security.gateAll([...needs])).ok;
  expect(await ask()).toBe(false);
  const [todo] = services.tasks.todos();
  answer('free');
  services.tasks.undo(todo!.id, humanId);
  expect(await ask()).toBe(false);

  // One that is used up leaves nothing either, where the settings opened a part of the step meanwhile.
  answer('once');
  services.settings.update({ security: { money: 'yes' } });
  expect(await ask()).toBe(true);
  services.settings.update({ security: { money: 'ask', message: 'yes' } });
  expect(await ask()).toBe(false);
});

test('of two answers that open the same, each holds until it is taken back', async () => {
  const { services, step } = await secureCompany({ mode: 'trust', money: 'ask', message: 'ask' });
  const tool = { id: 'post', key: 'k', offered: 'o', name: '"Send" of Post' };
  const signal = AbortSignal.abort();
  const buy = (fingerprint: string) => step({ capability: 'money', tool, fingerprint, signal });
  await services.security.gate(buy('a'));
  await services.security.gateAll([buy('b'), step({ capability: 'message', fingerprint: 'tell', signal })]);
  const todos = services.tasks.todos();
  for (const { id } of services.security.requests()) services.security.answer(id, 'free');
  const open = [];
  for (const { id } of todos) {
    services.tasks.undo(id, humanId);
    open.push((await services.security.gate(buy('c'))).ok);
  }
  expect(open).toEqual([true, false]);
});

describe('of two answers of which one opens more than the other', () => {
  const [papers, bills] = ['/srv/papers', '/srv/papers/bills'];
  const reads = '"Reading files" stays open';
  test.each([
    ['place', 'the wider', [true, false], `${reads} for ${bills}`],
    ['place', 'the narrower', [true, true], `${reads} for ${bills}, which is part of ${papers}`],
    ['setting', 'the wider', [true, false], `${reads} for ${bills}`],
    ['setting', 'the narrower', [true, true], `${reads} as a whole`],
  ])(
    'by "%s": once %s is taken back, its to-do says what agents still read unasked',
    async (wide, which, open, text) => {
      const { services, step, askLate, answer } = await secureCompany();
      const read = (path: string): Partial<GateRequest> => ({ capability: 'read', path, fingerprint: path });
      const todos = [];
      for (const [folder, choice] of [
        [bills, 'place'],
        [papers, wide],
      ] as const) {
        await askLate(read(`${folder}/a.txt`));
        todos.push(services.tasks.todos()[0]!.id);
        answer(choice);
      }
      const [narrower = '', wider = ''] = todos;
      const id = which === 'the wider' ? wider : narrower;
      services.tasks.undo(id, humanId);
      const isOpen = (folder: string) => services.security.check(step(read(`${folder}/b.txt`))) === 'open';
      expect([isOpen(bills), isOpen(papers)]).toEqual(open);
      expect(services.tasks.get(id)?.result?.summary).toBe(`Taken back, but ${text}`);
      services.tasks.undo(id === wider ? narrower : wider, humanId);
      expect(isOpen(bills)).toBe(false);
    },
  );
});

test('the 101st request pushes the oldest out, and a deleted to-do is asked again', async () => {
  const { services, ask, askLate } = await secureCompany();
  const oldest = ask();
  const todo = services.tasks.todos()[0]!;
  for (let n = 0; n < 100; n++) await askLate({ fingerprint: `${n}`, summary: `Step ${n}` });
  expect((await oldest).ok).toBe(false);
  expect(services.tasks.get(todo.id)).toMatchObject({ status: 'dropped', result: { summary: 'No longer waiting' } });
  const todosOf = (title: string) => services.tasks.todos(200).filter((one) => one.title.endsWith(title));
  services.tasks.remove(todosOf('Step 7')[0]!.id, humanId);
  await askLate({ fingerprint: '7', summary: 'Step 7' });
  expect([todosOf('Step 7').length, services.security.requests().length]).toEqual([1, 100]);
});

test('only the person answers, and a colleague only for once', async () => {
  const { services, ask, answer, ben, ann } = await secureCompany();
  const waiting = ask();
  const [{ id }, todo] = [services.security.requests()[0]!, services.tasks.todos()[0]!];
  for (const scope of [callers.agent(ben), callers.script]) {
    const refused = { code: 'forbidden' };
    await expect(callMethod(services, 'security.answer', { id, answer: 'once' }, scope)).rejects.toMatchObject(refused);
    await expect(runAsCaller(scope, () => answer('once'))).rejects.toMatchObject(refused);
  }
  expect(() => services.tasks.answer({ taskId: todo.id, answer: 'once', by: ben })).toThrow('by the person themselves');
  await runAsCaller(callers.colleague(ann), () => answer('setting'));
  expect([(await waiting).ok, services.security.current().commands]).toEqual([true, 'ask']);
  await expect(callMethod(services, 'security.answer', { id, answer: 'once' })).rejects.toThrow('no longer waiting');
});

test('the agent reads what the person wrote with their answer', async () => {
  const { services, ask } = await secureCompany();
  const answers = [
    ['todos.decline', { reason: 'Use the copy' }],
    ['tasks.finish', { answer: { choice: 'once' }, note: 'Use the copy' }],
  ] as const;
  for (const [method, given] of answers) {
    const waiting = ask();
    await callMethod(services, method, { id: services.tasks.todos()[0]!.id, ...given });
    expect(JSON.stringify(await waiting)).toContain('Dana wrote: \\"Use the copy\\"');
  }
});

test('an agent hears which of those who lead the company has answered', async () => {
  const { services, ann, ask, answer } = await secureCompany();
  services.people.save({ id: ann, role: 'ceo' });
  vi.spyOn(services.pcs, 'person').mockReturnValue(ann);
  const [allowed, declined] = [ask(), ask({ fingerprint: 'df', summary: 'Run df' })];
  answer('once');
  answer('decline');
  expect(await Promise.all([allowed, declined])).toMatchObject([
    { note: expect.stringContaining('ran after Ann clicked') },
    { text: expect.stringContaining('Ann declined "Run df"') },
  ]);
});

test('a question says for whom the step is', async () => {
  const { services, ben, ann, step } = await secureCompany();
  const { id: runId } = services.runs.start({ agentId: ben, trigger: 'message' });
  noteColleagues(services, runId, [ann]);
  void services.security.gate(step({ runId }));
  expect(services.tasks.todos()).toMatchObject([{ title: 'Ben (for Ann) asks: Run ls' }]);
});

test('a question says whether it comes again', async () => {
  const { services, ben, ida, ask, answer } = await secureCompany({ web: 'ask' });
  const spec = { times: ['08:00'], tz: 'UTC' };
  const { id } = services.scheduler.create({ ownerId: ben, kind: 'reminder', title: 'News', spec });
  const origin = { source: scheduleSource(id), label: 'Reminder' };
  const titles = ['for the first time', 'again'].map(
    (when) => `Ben wants to open news.example ${when}. Allow this site?`,
  );
  for (const title of titles) {
    const { id: runId } = services.runs.start({ agentId: ben, trigger: 'schedule', origin });
    const asked = ask({ capability: 'web', site: 'news.example', runId });
    const notes = expect.stringContaining('does daily at 08:00: after "Allow once" you are asked again next time');
    expect(services.tasks.todos()).toMatchObject([{ title, notes }]);
    answer('once');
    expect((await asked).ok).toBe(true);
  }
  void ask({ agentId: ida, capability: 'web', site: 'news.example' });
  expect(services.tasks.todos()[0]?.title).toContain('for the first time');
});

test('a question about a site says that the person’s own tab of it opens too', async () => {
  const { services, ask } = await secureCompany({ web: 'ask' });
  Object.assign(services.host, { sideView: {} });
  const tabs = [{ id: 'web-1', url: 'https://mail.example/inbox' }];
  services.sideTabs.replace({}, { global: { tabs } });
  for (const site of ['mail.example', 'news.example']) void ask({ capability: 'web', site, fingerprint: site });
  const own = expect.stringContaining('lets Ben use the tab in which you have mail.example open, with your sign-in');
  expect(services.tasks.todos().map(({ notes }) => notes)).toEqual(
    expect.arrayContaining([own, expect.not.stringContaining('tab')]),
  );
});

test('a yes covers what the person read, and not what stands there by then', async () => {
  const { ask, answer } = await secureCompany();
  let page = 'Order 1 for 5 €';
  const order = () => ask({ fingerprint: page, readAgain: async () => page });
  const changed = order();
  page = 'Order 999 for 4995 €';
  answer('once');
  expect(await changed).toEqual({ ok: false, text: expect.stringContaining('what it showed changed') });
  const kept = order();
  answer('once');
  expect((await kept).ok).toBe(true);
});
