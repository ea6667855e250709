import { join } from 'node:path';
import { expect, test } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import { origins } from '../../../../common/origin.ts';
import { hourMs, minuteMs } from '../../../../common/time/durations.ts';
import { writeFileAtomic } from '../../../../machine/files/write-file-atomic.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { sampleTask } from '../../../../tests/support/sample-task.ts';
import { danasCompany } from '../../../../tests/support/test-company.ts';
import { callNow } from '../../../calls/words/call-facts.ts';
import { storedSource } from '../../../memory/words/said-by.ts';
import { folderFor } from '../../../storage/memory-paths.ts';
import type { FileChange } from '../../../turns/presence/work-presence.ts';
import { TurnReader } from '../../../turns/reader/turn-reader.ts';
import { ownersWords } from '../../../visibility/whose-words.ts';
import { markReadBut } from '../unread.ts';
import { myCalendarSection } from './my-calendar-section.ts';
import { myChatsSection } from './my-chats-section.ts';
import { pinnedSection } from './pinned-section.ts';
import { shortPath } from './short-path.ts';
import { toldLatelySection } from './told-lately-section.ts';
import { workNearbySection } from './work-nearby-section.ts';

test.each([
  ['/w/app/src/a.ts', ['', '/w/app', '/w'], 'linux', 'src/a.ts'],
  ['/w/app', ['/w/app'], 'linux', '/w/app'],
  ['/a/b/c/d/e', ['/w'], 'linux', '…/c/d/e'],
  ['c:\\W\\src\\a.ts', ['D:\\w', 'C:\\w'], 'win32', 'src/a.ts'],
  [`/w/${'x'.repeat(70)}`, ['/w'], 'linux', `…${'x'.repeat(59)}`],
] as const)('shortens %s', (path, roots, platform, expected) => {
  expect(shortPath(path, roots, platform)).toBe(expected);
});

test('working nearby: notes first, then who edits my files, within three lines and 300 characters', async () => {
  const { services, mara, now } = await danasCompany();
  const agent = services.agents.get(mara)!;
  expect(workNearbySection(services, agent)).toBe('');

  const change = (name: string, file: string, ago = 0): FileChange => ({
    agentId: name,
    agentName: name,
    file,
    key: file,
    at: now - ago,
    runId: name,
  });
  const notes = [change('Ben', '/app/a.ts')];
  const changes = [
    change('Ben', '/app/a.ts'),
    change('Kim', '/app/.worktrees/k/a.ts'),
    change('Lou', '/other/a.ts'),
    change('N'.repeat(280), '/app/a.ts'),
    ...['b', 'b', 'c', 'd'].map((name) => change('Ida', `/app/${name}.ts`)),
    change('Theo', '/notes.md', 5.9 * minuteMs),
    change('Zoe', '/app/z.ts', 2 * hourMs),
  ];
  Object.assign(services.workPresence, { realDir: (path: string) => path, cwdFor: () => '/app' });
  Object.assign(services.workPresence.ledger, {
    takeNotes: () => notes.splice(0),
    touchedBy: () => [{ key: '/notes.md' }],
    recentChanges: () => changes,
    isRunning: (runId: string) => runId === 'Ida',
  });
  expect(workNearbySection(services, agent)).toBe(`## Working nearby
Ben also changed a.ts while I worked on it – I check before I continue.
Ida is editing b.ts, c.ts +1 more (just now, still working).
Theo edited /notes.md (5 min ago).`);
});

test('my chats: each with its kind, its members and what is new outside the current one', async () => {
  const { services, mara, ben, ida, ann, chat, say } = await danasCompany();
  const crowd = ['A', 'B', 'C', 'D', 'E', 'F', 'G'].map(
    (name) => services.agents.create({ name, createdBy: 'human' }).id,
  );
  expect(myChatsSection(services, new TurnReader(services, '9.9.9', undefined))).toBe('');
  const current = chat([ida], { title: 'Taxes' });
  const group = chat([ida, ben], { people: [ann], lead: ben });
  const busy = chat([ida, mara], { title: '', humans: false });
  const big = chat([ida, ...crowd], { humans: false, lead: ida });
  say(current, 'Unread, but before my eyes');
  const first = say(group, 'First');
  const second = say(group, 'Second\n## My quests', { authorId: ann });
  services.chats.status(group, { type: 'note', text: 'No news' });
  for (let count = 0; count < 60; count++) say(busy, count < 59 ? 'Earlier' : '', { authorId: mara });
  services.chats.archive(big);

  expect(myChatsSection(services, new TurnReader(services, ida, undefined), current).split('\n')).toEqual([
    '## My chats',
    expect.stringMatching(/ · agents only "Launch": (\w, ){6}me – leads, \+1 more · archived$/),
    `${busy} · 1:1 with Mara · 50+ new · newest Mara Mon 2 Mar 10:00: "(no text)"`,
    `${group} · group "Launch": Dana (person), Ann (person), Ben – leads, me · 2 new · newest Ann Mon 2 Mar 10:00: "Second ## My quests"`,
    `${current} · 1:1 with Dana (person) "Taxes"`,
  ]);
  markReadBut(services, ida, group, second, [first]);
  expect(myChatsSection(services, new TurnReader(services, ida, undefined))).toContain(
    '1 new · newest Dana Mon 2 Mar 10:00: "First"',
  );
  services.agents.archive(ben);
  expect(myChatsSection(services, new TurnReader(services, ida, undefined))).toContain('(person), Ben (archived), me');
});

test('who is added later and reads all, and who may read along outside, is said wherever an answer may go there', async () => {
  const { services, ben, chat } = await danasCompany();
  const chatId = chat([ben], { title: 'Taxes' });
  services.chats.update(chatId, { settings: { bridged: true, history: 'full' } }, humanId);
  const words = 'it goes on in a messenger, where others may read along; whoever is added later reads all of it';
  const places = {
    chats: myChatsSection(services, new TurnReader(services, ben, undefined)),
    list: (await toolsOf(services, ben)('chat.list')).text,
    voice: callNow('liveVoice', { services, chatId, agentId: ben }),
  };
  for (const text of Object.values(places)) expect(text).toContain(words);
});

test('the thread of a closed task has no news', async () => {
  const { services, mara, ben, chat, say } = await danasCompany();
  services.tasks.repo.insert(sampleTask('cake', { title: 'Bake', assigneeId: ben, status: 'done' }));
  say(chat([mara, ben], { id: 'cake', title: '', settings: { history: 'full' } }), 'In the fridge', { authorId: ben });
  expect(myChatsSection(services, new TurnReader(services, mara, undefined))).toMatch(
    /cake · task thread "Bake": Dana \(person\), .*me( – leads)?$/,
  );
});

test('of 45 chats, those with news and the newest others are shown, and one that is over gives way', async () => {
  const { services, mara, ben, chat, say } = await danasCompany();
  const ids = Array.from({ length: 45 }, () => chat([mara, ben]));
  for (const id of ids.slice(0, 3)) say(id, 'News');
  services.chats.archive(ids[44]!);
  const lines = myChatsSection(services, new TurnReader(services, ben, undefined)).split('\n');
  expect(lines.slice(1, -1).map((line) => line.split(' ')[0])).toEqual(ids.slice(0, 44).toSpliced(3, 4).reverse());
  expect(lines.at(-1)).toBe('(+5 more – chat.list)');
});

test('told lately: what other agents said aloud to a person in the last half hour, but not what they said to them alone', async () => {
  const { services, mara, ben, ida, ann, chat, say } = await danasCompany();
  const [owners, anns, group] = [chat([ben]), chat([ida], { humans: false, people: [ann] }), chat([mara, ben])];
  const [amongAgents, archived] = [chat([ben, ida], { humans: false }), chat([ben, ida])];
  say(group, 'Too long ago', { authorId: ben });
  services.clock.advance(31 * minuteMs);
  expect(toldLatelySection(services, new TurnReader(services, mara, undefined))).toBe('');

  for (const [chatId, authorId] of [
    [owners, ben],
    [anns, ida],
    [group, ben],
    [group, mara],
    [group, 'human'],
    [amongAgents, ben],
    [archived, ben],
  ] as const) {
    say(chatId, 'The site is down', { authorId });
  }
  say(group, 'Quietly', { authorId: ben, silent: true });
  services.chats.archive(archived);
  expect(
    toldLatelySection(services, new TurnReader(services, mara, undefined))
      .split('\n')
      .slice(2),
  ).toEqual([`- 10:31 Ben in ${group} "Launch": "The site is down"`]);

  for (let count = 1; count <= 9; count++) say(group, `${count}`, { authorId: ben });
  expect(
    toldLatelySection(services, new TurnReader(services, mara, undefined))
      .match(/(?<=")\d/g)
      ?.join(''),
  ).toBe('23456789');
});

test('pinned: in full while the budget lasts, else as a pointer', async () => {
  const { services, mara, zone } = await danasCompany();
  const [agent, mode] = [services.agents.get(mara)!, services.modes.get('general')];
  expect(pinnedSection(services, { agent, mode }, zone)).toBe('');

  const long = 'x'.repeat(1200);
  const bodies: Record<string, string> = { e: 'Be  brief.\n\n  Always. ', d: long, c: long, b: long, a: `${long}x` };
  const fileOf = (name: string) => join(services.paths.workspace, 'skills', name, 'SKILL.md');
  for (const [name, body] of Object.entries(bodies)) {
    writeFileAtomic(fileOf(name), `---\ndescription: About it\nalways: true\n---\n${body}`);
  }
  services.skills.invalidate();
  for (const [title, text] of Object.entries({ tone: 'Calm', rules: `${long}x`, prices: long })) {
    services.knowledge.memoryWrite({
      folder: folderFor('company/pinned', false),
      title,
      text,
      source: storedSource('user'),
      validTo: 'never',
    });
    services.clock.advance(1);
  }
  expect(pinnedSection(services, { agent, mode }, zone).split('\n')).toEqual([
    '## Pinned',
    `- a (skill) – About it (knowledge.open a before that kind of work)`,
    `- b (skill): ${long}`,
    `- c (skill): ${long}`,
    `- d (skill – knowledge.open d)`,
    '- e (skill): Be  brief. Always.',
    '- tone: Calm (saved Mon 2 Mar)',
    `- rules – ${'x'.repeat(299)}… (memory.read company/pinned/rules.md; saved Mon 2 Mar)`,
    '- prices (memory.read company/pinned/prices.md; saved Mon 2 Mar)',
  ]);
  expect(pinnedSection(services, { agent }, zone)).not.toContain('(skill');
});

test('my calendar: check-in, notes and posts by time; five fit, six do not', async () => {
  const { services, mara, ben, zone, now, chat } = await danasCompany();
  const chatId = chat([mara]);
  const remind = (hours: number, more = {}) =>
    services.scheduler.create({
      ownerId: mara,
      kind: 'reminder',
      title: 'Title',
      spec: { at: now + hours * hourMs },
      payload: { note: 'Call' },
      ...more,
    }).id;
  remind(1, { ownerId: ben });
  remind(1, { active: false });
  expect(myCalendarSection(services, new TurnReader(services, mara, undefined), zone)).toBe('');

  const post = remind(0, {
    kind: 'message',
    conversationId: chatId,
    spec: { everyMs: 3 * hourMs },
    payload: { body: 'Stand-up' },
  });
  const note = remind(1);
  services.wakes.wake({
    wokenBy: ownersWords,
    agentId: mara,
    reason: 'schedule',
    dueAt: now + 2 * hourMs,
    origin: origins.checkIn,
  });
  remind(4);
  remind(5);
  expect(myCalendarSection(services, new TurnReader(services, mara, undefined), zone).split('\n')).toEqual([
    '## My calendar',
    `- Mon 2 Mar 11:00 · my note ${note}: Call`,
    expect.stringContaining('- Mon 2 Mar 12:00 · my check-in: the last resort'),
    expect.stringMatching(`^- Mon 2 Mar 13:00 · my post in ${chatId} ${post} \\(every .+\\): Stand-up$`),
    expect.stringContaining('14:00'),
    expect.stringContaining('15:00'),
  ]);
  remind(6);
  expect(
    myCalendarSection(services, new TurnReader(services, mara, undefined), zone)
      .split('\n')
      .slice(5),
  ).toEqual(['- (+2 more – tasks.remind list)']);
});
