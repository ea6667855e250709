import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import { timeForRuns } from '../../../tests/support/time-for-runs.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import { colleagueReadsAt } from '../../visibility/chat-access.ts';
import { colleagueCanSeeTask } from '../../visibility/readable-tasks.ts';
import { CompanyOfMembers, type PlayedPc } from './company-of-members.test-support.ts';

// For a long run: COMPANIES=1000 npm run play-long -- runtime/sync/members/random-returns.test.ts
const [count, first] = [Number(process.env.COMPANIES ?? 3), Number(process.env.FIRST_COMPANY ?? 1)];

/**
 * Ann is removed from chats and the company, leads it for a while, and comes back, at PCs that hear of each other now and then
 * and are put back to a backup. Of all that was said, she reads what was said after she had joined and before she had left.
 */
async function play(seed: number): Promise<string | undefined> {
  const random = randomNumbers(seed);
  const { company, ann, ...pcs } = await CompanyOfMembers.start();
  const story: string[] = [];
  const owners = () => [pcs.home, pcs.office];
  const pick = <Item>(items: readonly Item[]) => items[random(items.length)] as Item;
  const { chats, tasks } = pcs.home.services;
  const open = (people: string[]) =>
    chats.create({ title: `Chat ${people.length}`, agentIds: [], people, createdBy: humanId }).id;
  const rooms = [open([ann]), open([])];
  const quest = tasks.create({ title: 'Fair', kind: 'quest', createdBy: humanId }).id;
  const parts = ['Stand', 'Signs'].map(
    (title) => tasks.create({ title, parentId: quest, assigneeKind: 'human', createdBy: humanId }).id,
  );
  ensureTaskRoom(pcs.home.services, quest);
  await company.meet();

  /** By chat, each joining, and below 0 each leaving. */
  const moves = new Map(rooms.map((id, index): [string, number[]] => [id, index ? [] : [1]]));
  const isIn = ({ services }: PlayedPc, chatId: string) => services.chats.isMember(chatId, ann);
  const said = new Map<string, boolean>();
  const isGone = () => pcs.anns.services.workStop.isRemoved;
  const backups = new Map<string, string>();

  const steps: Record<string, (pc: PlayedPc, chatId: string) => unknown> = {
    say: ({ services }, conversationId) => {
      const body = `word${said.size + 100_001}x`;
      said.set(body, false);
      services.chats.send({ conversationId, authorId: humanId, body });
      return body;
    },
    move: (pc, chatId) => {
      if (isGone() || pc.services.people.require(ann).status === 'revoked') return undefined;
      pc.services.chats.setMembers(chatId, isIn(pc, chatId) ? { remove: [ann] } : { add: [ann] }, humanId);
      return isIn(pc, chatId) ? 'in' : 'out';
    },
    lead: ({ services }) => {
      const { role, status } = services.people.require(ann);
      if (status === 'revoked') return undefined;
      return services.people.save({ id: ann, role: role === 'ceo' ? 'member' : 'ceo' }).role;
    },
    give: async ({ services }) => {
      const id = pick(parts);
      const task = services.tasks.repo.get(id);
      if (!task || services.people.require(ann).status === 'revoked') return undefined;
      const to = task.assigneeId === ann ? humanId : ann;
      await services.tasks.give(id, to, humanId);
      ensureTaskRoom(services, id);
      return `${id} to ${to}`;
    },
    part: async (pc) => {
      if (random(3) > 0 || isGone() || pc.services.people.require(ann).status === 'revoked') return undefined;
      await company.part(pcs.anns, pc, ann, true);
      return 'gone';
    },
    'come back': async (pc) => {
      if (!isGone() || !owners().every(({ services }) => services.people.get(ann)?.status === 'revoked'))
        return undefined;
      pcs.anns = await company.takeBack(pcs.anns, pc, ann);
      return 'back';
    },
    cut: () => pcs.home.cut(pcs.office) ?? 'apart',
    'cut hers': (pc) => pcs.anns.cut(pc) ?? 'apart',
    meet: () => company.meet().then(() => 'all'),
    'back up': (pc) => backups.set(pc.name, company.backUp(pc)) && 'now',
    'put back': async (pc) => {
      const backup = backups.get(pc.name);
      if (!backup) return undefined;
      await company.settle(7000);
      const whole = random(2) === 0;
      const back = await company.putBack(pc, backup, whole);
      pcs[pc.name === 'home' ? 'home' : 'office'] = back;
      return whole ? 'whole' : 'alone';
    },
  };
  const names = [
    ...Object.keys(steps),
    ...Array(8).fill('say'),
    ...Array(8).fill('move'),
    ...Array(5).fill('give'),
    'cut',
  ];

  for (let step = 0; step < 40; step++) {
    const [name, pc, chatId] = [isGone() && random(3) === 0 ? 'come back' : pick(names), pick(owners()), pick(rooms)];
    const before = rooms.map((id) => isIn(pc, id));
    const now = company.clock.now();
    const about = await steps[name]?.(pc, chatId);
    const at = pcs[pc.name === 'home' ? 'home' : 'office'];
    if (about && ['move', 'part', 'come back'].includes(name))
      for (const [index, id] of rooms.entries())
        if (isIn(at, id) !== before[index]) moves.get(id)?.push(isIn(at, id) ? now : -now);
    if (about)
      story.push(`${now % 1e7} ${pc.name}: ${name} ${name === 'say' || name === 'move' ? chatId : ''} ${about}`);
    company.clock.advance(1 + random(2000));
  }

  for (let round = 0; round < 3; round++) await company.meet();
  await company.settle(7000);
  if (isGone()) await steps['come back']?.(pcs.home, '');
  if (pcs.home.services.people.require(ann).role === 'ceo') pcs.home.services.people.save({ id: ann, role: 'member' });
  for (const id of rooms)
    if (!isIn(pcs.home, id)) {
      moves.get(id)?.push(company.clock.now());
      pcs.home.services.chats.setMembers(id, { add: [ann] }, humanId);
    }
  await company.meet();
  for (const { name, services } of owners()) {
    const holds = parts.filter((id) => services.tasks.repo.get(id)?.assigneeId === ann);
    const isOpen = colleagueCanSeeTask(services.db, ann, { id: quest });
    if (isOpen && holds.length === 0)
      return [`Company ${seed}: at ${name} Ann reads the quest, of which she has nothing`, ...story].join('\n');
  }
  for (const pc of owners())
    for (const chatId of rooms)
      for (const { body, createdAt, kind } of pc.services.chats.messages(chatId, { limit: 500 })) {
        if (kind !== 'text') continue;
        const last = moves.get(chatId)?.findLast((move) => Math.abs(move) <= createdAt) ?? -1;
        const reads = colleagueReadsAt(pc.services.db, ann, chatId, createdAt);
        if (reads !== last > 0)
          return [
            `Company ${seed}: at ${pc.name} Ann ${reads ? 'reads' : 'lacks'} ${body} of ${chatId}, ${createdAt % 1e7}`,
            ...story,
          ].join('\n');
      }
  return undefined;
}

test.each(Array.from({ length: count }, (_, at) => first + at))(
  'company %i: who comes back reads what they could read before, and nothing of what was said in between',
  async (seed) => expect(await play(seed)).toBeUndefined(),
  timeForRuns(1),
);
