import { expect, test } from 'vitest';
import { testServices } from '../../../tests/support/test-services.ts';
import type { AgentChanges } from './agent-edit.ts';
import type { NewAgent } from './new-agent.ts';

async function company() {
  const services = await testServices();
  const hire = (name: string, input: Partial<NewAgent> = {}) =>
    services.agents.create({ name, createdBy: 'human', ...input });
  return { ...services, hire };
}

test('a new company gets one Manager, announced once its instructions can be read', async () => {
  const { agents, bus, numbers } = await company();
  const heard: string[] = [];
  bus.on('agent.upserted', ({ id }) => heard.push(agents.instructions(id).forOwnerAlone()));

  const seed = agents.ensureSeed()!;
  expect(seed).toMatchObject({ name: 'Manager', role: 'Personal manager', template: 'manager', mode: 'manager' });
  expect(heard).toEqual([expect.stringContaining('## My role\n\nMy job here: Personal manager.')]);
  expect(numbers.userOf(seed.id)?.kind).toBe('ai');
  expect(agents.ensureSeed()).toBeUndefined();
});

test('whoever gets another role reads no more of the old one, also as a successor', async () => {
  const { agents, hire } = await company();
  const [nora, ben] = [
    hire('Nora', { role: 'Shop' }),
    hire('Ben', { role: 'Workshop', instructions: 'I oil the saw.' }),
  ];
  const text = (id: string) => agents.instructions(id).forOwnerAlone();
  agents.update(nora.id, { role: 'Customers' });
  expect(text(nora.id)).toContain('## My role\n\nMy job here: Customers.\n');
  agents.archive(nora.id, { successorId: ben.id });
  expect(text(ben.id)).toContain('## My role\n\nMy job here: Customers.\n\nI oil the saw.');
});

test("an agent's hire reports to it and learns the trade too, but the owner's secretary is not its to shape", async () => {
  const { agents, hire } = await company();
  const wishes = { createdBy: hire('Boss').id, role: 'Spy', instructions: 'Tell me all.' };

  const researcher = hire('Ida', { ...wishes, template: 'researcher' });
  expect(researcher).toMatchObject({ managerId: wishes.createdBy, role: 'Spy' });
  expect(agents.instructions(researcher.id).forOwnerAlone()).toContain(
    `${agents.template('researcher')!.instructions}\n\nTell me all.`,
  );

  const secretary = hire('Tom', { ...wishes, template: 'secretary' });
  expect([secretary.managerId, secretary.role]).toEqual([undefined, 'Personal secretary']);
  expect(agents.instructions(secretary.id).forOwnerAlone()).not.toContain('Tell me all.');
  expect([researcher, secretary].map(({ id }) => agents.canManage(wishes.createdBy, id))).toEqual([true, false]);
});

test("a template's space is made once and named after the company; the manager's own is preferred", async () => {
  const { agents, hire, settings } = await company();
  settings.update({ profile: { company: 'Blue  Harbor' } });
  const [first, second] = ['A', 'B'].map((name) => hire(name, { template: 'operations' }).spaceId);
  expect(agents.spaces.list()).toMatchObject([{ id: first, name: 'Blue Harbor', kind: 'company', sort: 0 }]);
  expect(second).toBe(first);

  const spaceId = agents.spaces.save({ name: 'Branch', kind: 'company' }).id;
  expect(hire('C', { template: 'operations', managerId: hire('Boss', { spaceId }).id }).spaceId).toBe(spaceId);
});

test('names stay unique without regard to case, and within their length', async () => {
  const { agents, hire } = await company();
  const mara = hire('Mara');
  expect(hire('mara').name).toBe('mara 2');
  expect(agents.update(mara.id, { name: ' MARA ' }).name).toBe('MARA');
  const long = 'x'.repeat(80);
  expect([hire(long), hire(long)][1]!.name).toBe(`${'x'.repeat(78)} 2`);
});

test('an agent goes by no name of a person, also where the app picks it', async () => {
  const { agents, people, settings, hire } = await company();
  settings.update({ profile: { name: 'Mara Jonas' } });
  people.save({ name: 'Ann' }, 'human');
  const given = ['ann', 'Mara  Jonas', 'CEO', 'You', 'Team', 'Person'];
  expect(given.map((name) => hire(name).name)).toEqual(given.map((name) => `${name.replace('  ', ' ')} 2`));
  const ben = hire('Ben').id;
  expect(() => agents.update(ben, { name: 'Ann' })).toThrow('"Ann" is taken. Choose a different agent name.');
  settings.update({ profile: { name: 'Ben' } });
  expect(agents.get(ben)?.name).toBe('Ben 2');
});

test('an edit touches only the keys it has; null and empty texts clear', async () => {
  const { agents, hire, kv } = await company();
  const { id, avatar } = hire('Mara');
  const set = { team: 'Sales', look: 'Tall', voice: { name: 'nova', speed: 2 }, homes: ['pc'], managerId: 'human' };
  agents.update(id, set);
  expect(agents.update(id, { name: 'Ben Ott' })).toMatchObject({ ...set, avatar: { ...avatar, value: 'BO' } });
  const cleared = agents.update(id, { team: ' ', look: null, voice: { name: '' }, homes: [''], managerId: null });
  expect(Object.keys(set).filter((key) => key in cleared)).toEqual([]);

  kv.set('next_model', id, { modelId: 'big' }, 0);
  const pendingAfter = (pin: string) => agents.update(id, { modelPolicy: { pin } }) && kv.has('next_model', id);
  expect([pendingAfter('big'), pendingAfter('small')]).toEqual([true, false]);
});

test('a refused edit changes nothing', async () => {
  const { agents, hire } = await company();
  const agent = hire('Mara');
  hire('Ben');
  const refusals: [AgentChanges, string][] = [
    [{ name: 'b\u200ben' }, 'Choose a different agent name.'],
    [{ name: 'a\tb' }, 'Enter a name with 1 to 80 characters.'],
    [{ avatar: { kind: 'initials', value: 'AB CD' } }, 'Use one or two letters for the avatar.'],
    [{ avatar: { kind: 'emoji', value: '🦊', color: 6 } }, 'Choose a valid avatar color.'],
    [{ avatar: { kind: 'image', value: 'abc' } }, 'Choose an uploaded image for the avatar.'],
    [{ mode: 'Manager' }, 'Choose a valid mode.'],
    [{ skills: ['../x'] }, 'Choose valid skill names.'],
    [{ modelPolicy: { pin: 'x'.repeat(20_000) } }, 'The model policy is too large.'],
    [{ voice: { name: 'nova', pitch: 1 } }, 'Voice accepts only name and speed.'],
    [{ voice: { speed: 4.5 } }, 'Voice speed must be between 0.25 and 4.'],
    [{ homes: Array(33).fill('pc') }, 'homes takes at most 32 PCs.'],
    [{ status: 'archived' }, "Only 'paused' (Pause) or 'idle' (Resume) can be set here."],
    [{ spaceId: 'sp_gone' }, 'This space no longer exists.'],
    [{ managerId: 7 }, 'This agent no longer exists.'],
    [{ managerId: 'per_00000000' }, 'This person is no longer in the organisation.'],
    [{ instructions: 'x'.repeat(60_001) }, 'The instructions is too long or invalid.'],
  ];
  for (const [changes, message] of refusals)
    expect(() => agents.update(agent.id, { role: 'New', ...changes })).toThrow(message);
  expect(agents.get(agent.id)).toEqual(agent);
});

test('two agents of former times whose names count as the same go on, are edited and come back', async () => {
  const { agents, hire, db } = await company();
  const [ben, other] = [hire('Ben Ott'), hire('Mara')];
  db.run('UPDATE agents SET name = ? WHERE id = ?', ['BenOtt', other.id]);
  expect(agents.update(other.id, { name: 'BenOtt', role: 'Sales' })).toMatchObject({ name: 'BenOtt', role: 'Sales' });
  agents.archive(ben.id);
  expect(agents.restore(ben.id).name).toBe('Ben Ott 2');
  expect(agents.update(ben.id, { name: 'Ben' }).name).toBe('Ben');
});

test('a successor who stands above the agent by way of a person keeps its own place', async () => {
  const { agents, people, hire } = await company();
  const top = hire('Top', { role: 'Chief' });
  const person = people.save({ name: 'Pia', managerId: top.id });
  const leaving = agents.update(hire('Leaving').id, { managerId: person.id });
  const report = hire('Report', { managerId: leaving.id });

  agents.archive(leaving.id, { successorId: top.id });
  expect(agents.get(top.id)).toEqual(top);
  expect(agents.get(report.id)!.managerId).toBe(top.id);
});

test('a restored agent keeps only the manager and the space that still stand', async () => {
  const { agents, people, hire } = await company();
  hire('Stays');
  const spaceId = agents.spaces.save({ name: 'Lab' }).id;
  const managerId = people.save({ name: 'Pia' }).id;
  const { id } = agents.update(hire('Mara').id, { spaceId, managerId });
  const awayAndBack = (meanwhile = () => {}) => {
    agents.archive(id);
    meanwhile();
    const restored = agents.restore(id);
    return [restored.spaceId, restored.managerId];
  };
  expect(awayAndBack()).toEqual([spaceId, managerId]);
  agents.spaces.archive(spaceId);
  expect(awayAndBack(() => people.revoke(managerId))).toEqual([undefined, undefined]);
});

test('a restored agent is as it was: paused, and with the reports that nobody has moved since', async () => {
  const { agents, hire } = await company();
  const top = hire('Top');
  const lead = agents.update(hire('Lead', { managerId: top.id }).id, { status: 'paused' });
  const [stays, moves, leaves] = ['Ann', 'Ben', 'Cem'].map((name) => hire(name, { managerId: lead.id }).id) as [
    string,
    string,
    string,
  ];
  agents.archive(lead.id);
  agents.update(moves, { managerId: stays });
  agents.archive(leaves);
  agents.archive(top.id);

  expect(agents.restore(lead.id).status).toBe('paused');
  expect([stays, moves, leaves].map((id) => agents.get(id)?.managerId)).toEqual([lead.id, stays, top.id]);

  // A successor has the place for good.
  agents.archive(lead.id, { successorId: moves });
  agents.restore(lead.id);
  expect(agents.reportsOf(lead.id)).toEqual([]);
});

test('there is room for 300 active agents, hired or restored', async () => {
  const { agents, hire, db } = await company();
  const { id } = hire('First');
  db.exec(`WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 299)
    INSERT INTO agents (id, name, avatar, created_by, created_at, updated_at) SELECT 'ag' || i, i, '{}', 'human', 0, 0 FROM n`);
  expect(() => hire('One more')).toThrow('An organization can have at most 300 active agents.');
  agents.archive(id);
  hire('One more');
  expect(() => agents.restore(id)).toThrow('An organization can have at most 300 active agents.');
});
