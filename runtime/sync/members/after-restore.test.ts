import { expect, test } from 'vitest';
import { declineFromReason } from '../../../common/blocks/answers/decline.ts';
import { humanId } from '../../../common/ids.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import { CompanyOfMembers, type PlayedPc } from './company-of-members.test-support.ts';

/** What the people at that PC see of the company. */
function shownAt({ services: { db } }: PlayedPc): unknown[] {
  const tasks = db.all("SELECT title || ', ' || status AS it FROM tasks ORDER BY title");
  const lines = db.all(`SELECT c.title || ': ' || group_concat(m.body, ' / ' ORDER BY m.seq) AS it
    FROM conversations c JOIN messages m ON m.conversation_id = c.id AND m.kind = 'text'
    WHERE c.title IN ('Launch', 'Asked', 'Told', 'Hers') GROUP BY c.id ORDER BY c.title`);
  return [...tasks, ...lines].map(({ it }) => it);
}

test.each([
  { officeIs: 'away', returns: [], whole: true },
  { officeIs: 'linked', returns: ['Call, open', 'Told: Nobody answers'], whole: true },
  { officeIs: 'away', returns: [], whole: false },
  { officeIs: 'linked', returns: ['Call, open', 'Told: Nobody answers'], whole: false },
  // Neither has what either counts on the other one to bring back.
  { officeIs: 'put back too', returns: [], whole: true },
  { officeIs: 'put back too', returns: [], whole: false },
])(
  'what was begun since a backup is on all PCs or on none once the company is put back, whole: $whole, with another PC $officeIs',
  async ({ officeIs, returns, whole }) => {
    const { company, home, anns, ann, ...others } = await CompanyOfMembers.start();
    let { office } = others;
    const { tasks } = home.services;
    const task = (title: string, assigneeId?: string) =>
      tasks.create({ title, createdBy: humanId, assigneeKind: 'human', assigneeId }).id;
    const chat = ({ services }: PlayedPc, title: string, people: string[]) =>
      services.chats.create({ title, agentIds: [], people, createdBy: humanId }).id;
    const say = ({ services }: PlayedPc, conversationId: string, body: string) =>
      services.chats.send({ conversationId, authorId: humanId, body }).id;
    const launch = chat(home, 'Launch', [ann]);
    const old = task('Pack');
    say(home, launch, 'Ready?');
    await company.meet();
    const [backup, officeBackup] = [company.backUp(home), company.backUp(office)];
    if (officeIs === 'away') for (const pc of [home, anns]) office.cut(pc);

    company.clock.advance(1000);
    task('Call', ann);
    const [pay, swept] = [task('Pay', ann), task('Sweep', ann)];
    await tasks.give(old, ann, humanId);
    const [asked, told] = [chat(home, 'Asked', [ann]), chat(home, 'Told', [ann])];
    say(home, asked, 'Who comes?');
    say(home, told, 'Nobody answers');
    await company.settle();
    anns.services.tasks.finish(pay, { status: 'done', summary: 'Paid' }, humanId);
    say(anns, asked, 'I do');
    say(anns, launch, 'Yes');
    say(anns, chat(anns, 'Hers', ['owner']), 'Hello');
    await company.settle();

    // Ann has yet to hear of it.
    for (const pc of [home, office]) anns.cut(pc);
    tasks.remove(swept, humanId);
    await company.settle();

    if (officeIs === 'put back too') office = await company.putBack(office, officeBackup, whole);
    const back = await company.putBack(home, backup, whole);
    await company.meet(back, anns, ...(officeIs === 'away' ? [] : [office]));
    await company.settle();
    const stays = ['Pack, open', 'Pay, done', 'Asked: Who comes? / I do', 'Hers: Hello', 'Launch: Ready? / Yes'];
    const shown = [...stays, ...returns].sort();
    for (const pc of [back, anns]) expect(shownAt(pc).sort(), pc.name).toEqual(shown);
    say(anns, launch, 'Still there?');
    anns.services.tasks.finish(old, { status: 'done', summary: 'Packed' }, humanId);
    await company.meet();
    for (const pc of [back, office, anns])
      expect(shownAt(pc), pc.name).toEqual(
        expect.arrayContaining(['Pack, done', 'Launch: Ready? / Yes / Still there?']),
      );
    expect(shownAt(office)).toEqual(shownAt(back));
  },
);

test.each([
  { heard: 'before', whole: true },
  { heard: 'before', whole: false },
  { heard: 'after', whole: true },
  { heard: 'after', whole: false },
])(
  'how a colleague ended their work is told still when the one PC that hears of it is put back, $heard that, whole: $whole',
  async ({ heard, whole }) => {
    const { company, home, anns, ann, ...others } = await CompanyOfMembers.start();
    let { office } = others;
    const [fix = '', call = ''] = ['Fix', 'Call'].map(
      (title) => home.services.tasks.create({ title, createdBy: humanId, assigneeKind: 'human' }).id,
    );
    await company.meet();
    const backup = company.backUp(office);
    company.clock.advance(1000);
    for (const id of [fix, call]) await home.services.tasks.give(id, ann, humanId);
    await company.meet();
    for (const pc of [home, office]) anns.cut(pc);
    await home.services.tasks.give(fix, 'me', humanId);
    await company.settle();
    home.cut(office);
    company.clock.advance(1000);
    anns.services.tasks.finish(fix, { status: 'done', summary: 'Fixed' }, humanId);
    anns.services.tasks.answer({ taskId: call, answer: declineFromReason('Ill'), by: humanId, decline: true });

    if (heard === 'before') await company.meet(office, anns);
    office = await company.putBack(office, backup, whole);
    await company.meet(office, anns);
    await company.meet();
    const news = expect.arrayContaining([
      'Ann has done already: Fix · Fixed',
      "Ann → the person · Ann can't do: Call – Ill",
    ]);
    for (const { name, services } of [home, office])
      expect(
        [fix, call].flatMap((id) => services.chats.messages(id).map(({ body }) => body)),
        name,
      ).toEqual(news);
  },
);

test.each([{ whole: true }, { whole: false }])(
  'a chat that a restore has brought back stays with colleagues when the same backup is put back again, whole: $whole',
  async ({ whole }) => {
    const { company, home, office, anns, ann } = await CompanyOfMembers.start();
    const { chats } = home.services;
    const { id } = chats.create({ title: 'Launch', agentIds: [], people: [ann], createdBy: humanId });
    chats.send({ conversationId: id, authorId: humanId, body: 'Ready?' });
    await company.meet();
    const backup = company.backUp(home);
    // It would tell of the removal once more.
    office.cut(home);
    company.clock.advance(1000);
    chats.remove(id);
    await company.settle();
    expect(shownAt(anns)).toEqual([]);

    const back = await company.putBack(await company.putBack(home, backup), backup, whole);
    await company.meet();
    for (const pc of [back, office, anns]) expect(shownAt(pc), pc.name).toEqual(['Launch: Ready?']);
  },
);

test('what was said in the room of a task is back on all PCs, though the room was removed and opened again since', async () => {
  const { company, home, office } = await CompanyOfMembers.start();
  const { id } = home.services.tasks.create({ title: 'Pack', createdBy: humanId, assigneeKind: 'human' });
  const say = async ({ services }: PlayedPc, body: string) => {
    ensureTaskRoom(services, id, humanId);
    services.chats.send({ conversationId: id, authorId: humanId, body });
    await company.meet();
  };
  await say(home, 'Two shirts');
  const backup = company.backUp(home);
  home.services.chats.remove(id);
  await company.meet();
  await say(office, 'And a coat');
  const back = await company.putBack(home, backup);
  await company.meet();
  const said = ({ services: { chats } }: PlayedPc) =>
    chats.messages(id).flatMap(({ kind, body }) => (kind === 'text' ? body : []));
  for (const pc of [back, office]) expect(said(pc).sort(), pc.name).toEqual(['And a coat', 'Two shirts']);
});
