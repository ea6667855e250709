import { expect, onTestFinished, test, vi } from 'vitest';
import { humanId, ownerEntryId } from '../../../common/ids.ts';
import type { SettingsPatch } from '../../../common/settings/settings.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { startSync } from '../../sync/start-sync.ts';
import { holdsCompany } from '../../visibility/partner.ts';
import { CompanyIsland } from '../company/company-island.ts';
import { joinedCompany } from '../company/joined-company.ts';
import { CompanyJoining } from './company-joining.ts';
import { linkAcceptedDevice } from './link-accepted-device.ts';
import { Newcomers } from './newcomers.ts';

async function pc() {
  const services = await testServices();
  const island = new CompanyIsland(services, async () => {});
  const { role: _, ...info } = services.devices.selfInfo();
  return { services, island, info: { ...info, kind: 'pc' as const } };
}

/**
 * A laptop that a company has taken in, and the answer that it was given. It is the owner's, a new person's, or that of
 * somebody who had left.
 */
async function accepted(settings: SettingsPatch = {}, newPerson?: string, hadLeft = false, role?: 'ceo') {
  const [home, laptop] = [await pc(), await pc()];
  home.services.settings.update(settings);
  await home.island.keys.make();
  const newcomers = new Newcomers(home.services);
  const { people, numbers } = home.services;
  const savePerson = ({ name }: { name: string }) => people.save({ name, role }).id;
  const parts = { island: home.island, newcomers, companyName: () => 'Acme', createPerson: savePerson };
  const former = newPerson && hadLeft ? people.revoke(savePerson({ name: newPerson })).id : undefined;
  const user = former ? numbers.userOf(former)?.n : newPerson ? undefined : numbers.self()?.user;
  const answer = await linkAcceptedDevice(home.services, parts, {
    info: laptop.info,
    user,
    kind: newPerson ? 'company' : 'personal',
    ...(newPerson && !hadLeft && { newPerson: { name: newPerson } }),
    isShort: false,
  });
  return { home, laptop, newcomers, answer };
}

test('a device that was accepted and never came is out again, and may ask once more', async () => {
  const { home, laptop, newcomers } = await accepted();
  const { pcs, clock } = home.services;
  const listed = () => pcs.store.get(laptop.info.id);
  clock.advance(9 * minuteMs);
  newcomers.start();
  expect(listed()).toMatchObject({ name: laptop.info.name });
  newcomers.stop();
  clock.advance(minuteMs);
  new Newcomers(home.services).start();
  expect(listed()).toBeUndefined();
  expect(home.island.isRemoved(laptop.info.pub)).toBe(false);
});

test('newcomers are looked after by themselves only while the app runs', async () => {
  const timer = vi.spyOn(globalThis, 'setTimeout');
  onTestFinished(() => timer.mockRestore());
  const { newcomers } = await accepted();
  const looks = () => timer.mock.calls.filter(([, ms]) => ms === 10 * minuteMs).length;
  expect(looks()).toBe(0);
  newcomers.start();
  expect(looks()).toBe(1);
  newcomers.stop();
  newcomers.add('dev_late', {});
  expect(looks()).toBe(1);
});

test.each([
  ['somebody new is not in the company', false, undefined, []],
  ['nor is a new partner', false, 'ceo' as const, []],
  ['somebody who had left is away again', true, undefined, ['revoked']],
])('once the new PC has said no, %s', async (_, hadLeft, role, left) => {
  const { home, laptop, newcomers } = await accepted({}, 'Ann', hadLeft, role);
  const statusOfAnn = () => home.services.people.list().flatMap(({ name, status }) => (name === 'Ann' ? status : []));
  expect(statusOfAnn()).toEqual(['active']);
  newcomers.takeOut(laptop.info.id);
  expect(statusOfAnn()).toEqual(left);
});

test('a partner whom an older version left invited has joined once their PC links', async () => {
  const { home, laptop } = await accepted({}, 'Ann', false, 'ceo');
  const { people, sync } = home.services;
  const ann = people.list().find(({ name }) => name === 'Ann') ?? expect.fail('Ann is not there');
  people.repo.save({ ...people.repo.get(ann.id)!, status: 'invited', joinedAt: undefined });
  onTestFinished(startSync(home.services));
  sync.links.tellPresence(laptop.info.id, true);
  expect(people.get(ann.id)?.status).toBe('active');
});

test.each(['went down', 'had a full disk'])(
  'a PC that %s while it took over the company’s lists is in as soon as it runs again',
  async (how) => {
    const { home, laptop, answer } = await accepted();
    const { services, island } = laptop;
    const joinedCompany = vi.fn();
    const joining = () => new CompanyJoining({ services, island, joinedCompany });
    const full = () => expect.fail('The disk is full');
    const cutOff =
      how === 'went down'
        ? vi.spyOn(island.keys, 'take').mockReturnValue(new Promise(() => {}))
        : vi.spyOn(island.signed, 'keepRow').mockImplementation(full);
    const taking = joining().offer({ answer, from: home.info, personName: 'Dana' }).take();
    taking.catch(() => {});
    await vi.waitFor(() => expect(cutOff).toHaveBeenCalled());
    if (how !== 'went down') await expect(taking).rejects.toThrow('full');
    cutOff.mockRestore();

    await joining().resume();
    expect(island.ids()).toEqual(home.island.ids());
    expect(services.pcs.linked()).toMatchObject([{ id: home.info.id }]);
    expect(joinedCompany).toHaveBeenCalledWith('Acme', 'Dana');
    await joining().resume();
    expect(joinedCompany).toHaveBeenCalledOnce();
  },
);

test('a PC that could not end its joining, and was removed since, does not go on with it', async () => {
  const { home, laptop, answer } = await accepted();
  const { services, island } = laptop;
  const joinedCompany = vi.fn();
  const joining = new CompanyJoining({ services, island, joinedCompany });
  const full = vi.spyOn(island.signed, 'keepRow').mockImplementation(() => expect.fail('The disk is full'));
  await expect(joining.offer({ answer, from: home.info }).take()).rejects.toThrow('full');
  full.mockRestore();
  await services.workStop.remove();
  await joining.resume();
  expect(joinedCompany).not.toHaveBeenCalled();
});

test.each(['join', 'take'] as const)(
  'what a partner had stays theirs, once, when their PC goes down while it joins: %s',
  async (step) => {
    const { home, laptop, answer } = await accepted({}, 'Ann', false, 'ceo');
    const { services, island } = laptop;
    const { agents, chats, tasks, numbers, pcs, db } = services;
    const ben = agents.create({ name: 'Ben', createdBy: humanId }).id;
    const chat = { title: 'Plan', agentIds: [ben], createdBy: humanId };
    chats.send({ conversationId: chats.create(chat).id, authorId: humanId, body: 'Hers', silent: true });
    const given = tasks.create({ title: 'Paint', createdBy: humanId, assigneeKind: 'agent', assigneeId: ben });
    tasks.mutate(given.id, ({ ledger }) => void (ledger.givers = [humanId, ben]));
    const joining = () => new CompanyJoining({ services, island, joinedCompany: () => {} });

    const cutOff = vi.fn();
    const hang = () => new Promise<never>(cutOff);
    const join = numbers.join.bind(numbers);
    if (step === 'take') vi.spyOn(island.keys, 'take').mockImplementationOnce(hang);
    else vi.spyOn(numbers, 'join').mockImplementationOnce((...lists) => join(...lists).then(hang));
    void joining().offer({ answer, from: home.info }).take();
    await vi.waitFor(() => expect(cutOff).toHaveBeenCalled());
    const conversationId = chats.list().find(({ title }) => title === 'Plan')?.id ?? '';
    if (step === 'take') chats.send({ conversationId, authorId: humanId, body: 'The owner’s', silent: true });
    await joining().resume();

    const ann = pcs.person();
    expect(ann).toMatch(/^per_/);
    const lines = db.all("SELECT author_id FROM messages WHERE kind = 'text' ORDER BY seq").map((row) => row.author_id);
    expect(lines).toEqual(step === 'take' ? [ann, humanId] : [ann]);
    const [task] = tasks.list().filter(({ title }) => title === 'Paint');
    expect(task).toMatchObject({ createdBy: ann, ledger: { partner: ann, givers: [ann, task?.assigneeId] } });
  },
);

test.each(['Ann', ''])(
  "a partner's PC that has just joined tells the owner from them, and gives nobody their name: %j",
  async (name) => {
    const { home, laptop, answer } = await accepted({ profile: { name: 'Dana' } }, 'Ann', false, 'ceo');
    const { services, island } = laptop;
    services.settings.update({ profile: { name } });
    const joining = new CompanyJoining({
      services,
      island,
      joinedCompany: (company, person) => joinedCompany(services, company, person),
    });
    await joining.offer({ answer, from: home.info, personName: 'Ann' }).take();
    const owner = (await callMethod(services, 'people.list')).find(({ id }) => id === ownerEntryId);
    expect([owner?.name, services.settings.get().profile.name]).toEqual([name ? 'Dana' : 'CEO', name]);
    expect(holdsCompany(home.services, services.pcs.person())).toBe(true);
  },
);

test.each([
  ['that nobody had a word with stays behind', undefined],
  ['with a task comes along', 'task'],
  ['who knows something about the person comes along', 'fact'],
])('the first Manager of a PC that joins, %s', async (_, has) => {
  const { home, laptop, answer } = await accepted();
  const { services, island } = laptop;
  const manager = services.agents.ensureSeed()?.id ?? '';
  services.chats.create({ title: '', agentIds: [manager], createdBy: 'human' });
  if (has === 'fact') services.agentCore.setHuman(manager, 'I work from noon on.');
  if (has === 'task') services.tasks.create({ title: 'Plan the week', createdBy: 'human' });
  const joining = new CompanyJoining({ services, island, joinedCompany: () => {} });
  await joining.offer({ answer, from: home.info }).take();
  const { agents, chats } = services;
  const left = [agents.list(), agents.spaces.list(), chats.list().filter(({ id }) => id !== 'ch_default_company_room')];
  expect(left.map(({ length }) => length)).toEqual(has ? [1, 1, 1] : [0, 0, 0]);
});

test.each([
  ['secure', 'trust', 'secure'],
  ['trust', 'secure', 'secure'],
  ['trust', 'trust', 'trust'],
] as const)(
  'a company in %s mode is joined by a PC in %s mode: it is in %s mode, and says so if that is new',
  async (companys, own, taken) => {
    const { home, laptop, answer } = await accepted({ security: { mode: companys } });
    const { services, island } = laptop;
    services.settings.update({ security: { mode: own } });
    const notices: string[] = [];
    services.bus.on('notify', ({ title }) => void notices.push(title));
    const joining = new CompanyJoining({ services, island, joinedCompany: () => {} });
    await joining.offer({ answer, from: home.info }).take();
    expect(services.security.current()).toMatchObject({ mode: taken, commands: taken === 'secure' ? 'ask' : 'yes' });
    expect(notices.includes('This PC is now in Secure mode')).toBe(taken !== own);
  },
);

test.each([
  ['a member’s', 'Ann', 'ask'],
  ['the owner’s', undefined, 'yes'],
])(
  'what was opened to agents on other PCs stays open to those of a company that it joins as %s: %s',
  async (_, person, left) => {
    const { home, laptop, answer } = await accepted({}, person);
    const { services, island } = laptop;
    services.settings.update({ security: { otherPcs: 'yes' } });
    const joining = new CompanyJoining({ services, island, joinedCompany: () => {} });
    await joining.offer({ answer, from: home.info }).take();
    expect(services.security.current().otherPcs).toBe(left);
  },
);
