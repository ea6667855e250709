import { expect, test } from 'vitest';
import { setFields } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import { asObject } from '../../../common/json.ts';
import type { Sent } from '../../../common/methods/methods.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { taskChanges } from '../../../tests/support/task-changes.ts';
import { CompanyOfMembers } from './company-of-members.test-support.ts';

/**
 * On a member's PC: "own" is kept there and survives the company's changes, "company" reaches the company as theirs, and
 * "no" is refused. A new field gets its line here.
 */
type Outcome = 'own' | 'company' | 'no';
type Table<Fields> = { [Field in keyof Required<Fields>]: [value: Fields[Field], outcome: Outcome] };

const settings = {
  notifications: ['off', 'own'],
  sound: [false, 'own'],
  parentId: ['', 'own'],
  hiddenFromList: [true, 'own'],
  image: ['a'.repeat(64), 'no'],
  history: ['full', 'no'],
  // An agent of the company thinks as it is told there.
  models: [{ agent: 'large' }, 'no'],
  modelHints: [{ agent: 'auto' }, 'no'],
  efforts: [{ agent: 'high' }, 'no'],
  temperatures: [{ agent: 0.5 }, 'no'],
} as const satisfies Omit<Table<NonNullable<Sent<'chats.update'>['settings']>>, 'mode'>;

test('each field of a company’s chat and task is a member’s own, the company’s by their change, or refused', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  const agent = home.services.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const make = (title: string) =>
    home.services.chats.create({ title, agentIds: [agent], people: [ann], createdBy: humanId }).id;
  const [chat, other] = [make('Launch'), make('Plans')];
  const holder = { createdBy: humanId, assigneeKind: 'human', assigneeId: ann } as const;
  const todo = home.services.tasks.create({ title: 'Print', ...holder }).id;
  const quest = home.services.tasks.create({ title: 'Fair', kind: 'quest', ...holder }).id;
  await company.meet();

  const stateOf = ({ services }: typeof home, field: string) =>
    field in settings
      ? asObject(services.chats.require(chat).settings)[field]
      : {
          ...services.tasks.require(todo),
          plan: services.tasks.require(todo).ledger.checklist?.map(({ text }) => text),
          tick: services.tasks.require(todo).ledger.checklist?.[0],
        }[field as 'title'];
  const outcomes: Record<string, unknown> = {};
  for (const [field, [sample]] of [...Object.entries(settings), ...Object.entries(taskChanges)]) {
    const isChats = field in settings && outcomes[field] === undefined;
    if (!isChats && field === 'parentId') continue;
    const value = JSON.parse(JSON.stringify(sample === '' ? other : sample).replace('"agent"', JSON.stringify(agent)));
    const change = isChats
      ? callMethod(anns.services, 'chats.update', { id: chat, settings: { [field]: value } })
      : callMethod(anns.services, 'tasks.update', { id: todo, patch: { [field]: value } });
    const isTaken = await change.then(
      () => true,
      () => false,
    );
    await company.settle(500);
    home.services.chats.update(chat, { title: `After ${field}` }, humanId);
    home.services.tasks.mutate(todo, (found) => setFields(found, { updatedAt: company.clock.now() }));
    await company.settle(500);
    const [there, here] = [home, anns].map((pc) => JSON.stringify(stateOf(pc, field)));
    const wanted = JSON.stringify(value);
    outcomes[field] = !isTaken
      ? 'no'
      : here !== wanted && field !== 'status'
        ? `lost: ${here}`
        : there === wanted
          ? 'company'
          : 'own';
  }
  await callMethod(anns.services, 'tasks.update', { id: todo, patch: { parentId: quest } });
  expect(home.services.tasks.require(todo).parentId).toBe(quest);
  const expected = Object.entries({ ...taskChanges, ...settings }).map(([field, [, outcome]]) => [field, outcome]);
  expect(outcomes).toEqual(Object.fromEntries(expected));
});
