import { expect, test } from 'vitest';
import type { AgentNode } from '../../../common/org/reporting-chain.ts';
import type { Device } from '../../../common/records/device.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { addColleague } from '../../../tests/support/colleague.ts';
import { type StandIns, testServices } from '../../../tests/support/test-services.ts';
import { activityForColleague } from '../../visibility/activity-for-colleague.ts';
import { colleagueMaySeeFile } from '../../visibility/colleague-files.ts';
import { recordColleagueUpload } from '../../visibility/colleague-uploads.ts';

async function company(standIns?: StandIns) {
  const services = await testServices(standIns);
  const call = <Name extends string>(method: Name, params?: object, scope?: CallerScope) =>
    callMethod(services, method, params, scope);
  const hire = async (name: string, params?: object) => (await call('agents.create', { name, ...params })).id;
  const update = (id: string, patch: object, scope?: CallerScope) => call('agents.update', { id, patch }, scope);
  return { services, call, hire, update };
}

const drawn = (nodes: AgentNode[]): string =>
  nodes.map(({ agent, reports }) => agent.name + (reports.length > 0 ? `(${drawn(reports)})` : '')).join(' ');

test('a tree is built, changed, archived and restored, and never gets a loop', async () => {
  const { services, call, hire, update } = await company();
  const tree = async () => drawn(await call('agents.org'));
  const top = await hire('Top');
  const lead = await hire('Lead', { managerId: top, template: 'head' });
  const ida = await hire('Ida', { managerId: lead });
  const tom = await hire('Tom', { managerId: lead });
  expect(await tree()).toBe('Top(Lead(Ida Tom))');

  const pia = services.people.save({ name: 'Pia', managerId: tom }).id;
  for (const managerId of [top, ida, pia]) {
    await expect(update(top, { managerId })).rejects.toThrow(
      'An agent cannot report to itself or to one of its reports.',
    );
  }

  await call('agents.archive', { id: lead, successorId: ida });
  expect(await tree()).toBe('Top(Ida(Tom))');
  expect(await call('agents.get', { id: ida })).toMatchObject({ role: 'Head of a team', mode: 'manager' });
  await update(tom, { name: 'Lead' });
  await call('agents.restore', { id: lead });
  expect(await tree()).toBe('Top(Ida(Lead 2 Lead))');

  for (const id of [ida, lead, tom]) await call('agents.archive', { id });
  await expect(call('agents.archive', { id: top })).rejects.toThrow('Keep at least one agent.');
  expect(services.log.problems()).toEqual([]);
});

test('spaces are saved, ordered and archived, and an archived one takes no hire', async () => {
  const { call, hire } = await company();
  const lab = await call('spaces.save', { name: ' The  Lab ', color: 'sky-blue', kind: null });
  const shop = await call('spaces.save', { name: 'Shop', sort: -1 });
  await expect(call('spaces.save', { name: 'X', color: 'Red' })).rejects.toThrow('Choose a valid color.');
  await call('spaces.save', { id: lab.id, name: 'The Lab', color: null });
  expect(await call('spaces.list')).toEqual([shop, { ...lab, color: undefined }]);

  await call('spaces.archive', { id: shop.id });
  expect(await call('spaces.list')).toHaveLength(1);
  await expect(hire('Ida', { spaceId: shop.id })).rejects.toThrow('This space is archived.');
});

test('instructions that changed since the edit began are not written over', async () => {
  const { call, hire, update } = await company();
  const id = await hire('Ida');
  await update(id, { instructions: 'Theirs.' });
  const save = (base: string, instructions: string) =>
    call('agents.update', { id, patch: { instructions }, base: { instructions: base } });
  await expect(save('Old.', 'Mine.')).rejects.toMatchObject({ code: 'conflict' });
  await save('Old.', 'Theirs.');
  await save('Theirs.\r\n', 'Mine.');
  expect(await call('agents.instructions', { id })).toEqual({ text: 'Mine.' });
});

test('picture, PC and status are checked against what there is', async () => {
  const [image, pdf] = ['a'.repeat(64), 'b'.repeat(64)];
  const stored = new Map([
    [image, { name: 'ida.png', mime: 'image/png' } as StoredFile],
    [pdf, { name: 'ida.pdf', mime: 'application/pdf' } as StoredFile],
  ]);
  const files = { get: (id: string) => stored.get(id) };
  const { services, call, hire, update } = await company({ files });
  const devices = services.pcs.store;
  const self = devices.self()!;
  const addPc = (id: string, status: Device['status']) =>
    devices.upsert({ ...self, id, name: id, status, self: false, n: undefined, publicKey: undefined });
  addPc('Attic', 'offline');
  devices.upsert({ ...addPc('Pia’s', 'offline'), joinedAs: 'colleague' });
  addPc('Office', 'online');
  services.numbers.setCommOnly(addPc('Kiosk', 'online').n!, true);
  const id = await hire('Ida');

  const refusals: [object, string][] = [
    [{ mode: 'wizard' }, "Mode 'wizard' not found. Modes: general, "],
    [{ avatar: { kind: 'image', value: pdf } }, 'Choose an uploaded image for the avatar.'],
    [{ deviceId: 'unknown' }, 'Choose this PC or a linked PC.'],
    [{ deviceId: 'Attic' }, 'Attic cannot be reached right now, so the record cannot go there – nothing changed.'],
    [{ deviceId: 'Pia’s' }, 'Pia’s cannot be reached right now, so the record cannot go there – nothing changed.'],
    [{ deviceId: 'Kiosk' }, 'Kiosk is communication only: no agent runs there, so Ida cannot run there'],
    [{ status: 'working' }, "Only 'paused' (Pause) or 'idle' (Resume) can be set here."],
    [{ homes: [] }, 'Invalid parameter "patch.homes"'],
  ];
  for (const [patch, message] of refusals) await expect(update(id, patch)).rejects.toThrow(message);
  await expect(call('agents.create', { home: '.' }, callers.phone)).rejects.toThrow(
    'Choose the home folder in the app',
  );

  const patch = { avatar: { kind: 'image', value: image }, deviceId: 'Office', status: 'paused' };
  expect(await update(id, patch)).toMatchObject(patch);
  expect(await update(id, { deviceId: self.id, status: 'idle' }, callers.agent(id))).not.toHaveProperty('deviceId');
});

test('no colleague opens a hidden file to themselves by making it a face', async () => {
  const [owners, own] = ['a'.repeat(64), 'b'.repeat(64)];
  const picture = { name: 'passport.png', mime: 'image/png', size: 1, createdAt: 1 };
  const files = { get: (id: string) => ({ ...picture, id }) };
  const { services, call, hire, update } = await company({ files });
  const ceo = addColleague(services, { name: 'Ann', role: 'ceo' });
  const pia = addColleague(services, { name: 'Pia' });
  recordColleagueUpload(services.db, ceo.id, '', { ...picture, id: own });
  const ida = await hire('Ida');
  const show = [
    (avatar: object, scope?: CallerScope) => update(ida, { avatar }, scope),
    (avatar: object, scope?: CallerScope) => call('people.save', { id: pia.id, avatar }, scope),
  ];
  for (const make of show) {
    await expect(make({ kind: 'image', value: owners }, ceo.scope)).rejects.toThrow('Choose an uploaded image');
    expect(colleagueMaySeeFile(services.db, ceo.id, owners)).toBe(false);
    await make({ kind: 'image', value: own }, ceo.scope);
  }
  await expect(call('chats.update', { id: 'any', settings: { image: owners } }, ceo.scope)).rejects.toMatchObject({
    code: 'forbidden',
  });
  await update(ida, { avatar: { kind: 'image', value: owners } });
  expect(colleagueMaySeeFile(services.db, pia.id, owners)).toBe(true);
});

test('a member sees the agents of their spaces and chats, in short form, and of other work only that it goes on', async () => {
  const { services, call, hire, update } = await company();
  const spaceId = services.agents.spaces.save({ name: 'Shop' }).id;
  const inSpace = await hire('InSpace', { spaceId });
  const inChat = await hire('InChat');
  const hidden = await hire('Hidden', { template: 'head' });
  await update(inSpace, { skills: ['sums'], look: 'Tall' });
  const pia = addColleague(services, { name: 'Pia', scopes: { spaces: [spaceId] } });
  const chat = services.chats.create({ title: 'Us', agentIds: [inChat], people: [pia.id], createdBy: 'human' });

  const seen = await call('agents.list', {}, pia.scope);
  expect(seen).toMatchObject([{ id: inSpace, skills: [], createdBy: 'owner' }, { id: inChat }]);
  expect(seen[0]).not.toHaveProperty('look');
  expect(await call('spaces.list', {}, pia.scope)).toMatchObject([{ id: spaceId }]);
  await expect(update(inSpace, {}, pia.scope)).rejects.toMatchObject({ code: 'forbidden' });

  const turn = (agentId: string, chatId: string) => ({
    agentId,
    runId: 'r',
    startedAt: 1,
    conversationId: chatId,
    note: 'Reads',
  });
  const turns = [turn(inChat, chat.id), turn(inSpace, 'closed'), turn(hidden, chat.id)];
  expect(activityForColleague(services, pia.id, [{ ...turns[0]!, waitsOn: 'gone' }, ...turns.slice(1)])).toEqual([
    { ...turns[0], note: '', chats: [chat.id], waitsFor: 'owner' },
    { agentId: inSpace, runId: 'r', startedAt: 1, note: '' },
  ]);
});

test("a CEO hires and changes agents in their own spelling of ids, but not the owner's personal ones", async () => {
  const { services, call, update } = await company();
  const personal = services.agents.ensureSeed()!.id;
  const { id: ceoId, scope } = addColleague(services, { name: 'Ann', role: 'ceo' });

  const own = await call('agents.create', { template: 'secretary', managerId: 'human' }, scope);
  expect(own).toMatchObject({ managerId: 'human', createdBy: 'human' });
  expect(services.agents.get(own.id)).toMatchObject({ managerId: ceoId, createdBy: ceoId });
  await update(own.id, { instructions: 'Mine.' }, scope);

  expect(await call('agents.instructions', { id: personal }, scope)).toEqual({ text: '' });
  await expect(update(personal, { managerId: 'human' }, scope)).rejects.toThrow('works for the owner personally');
  await expect(call('agents.newPortrait', { id: personal }, scope)).rejects.toThrow('its look stays as he set it.');
  for (const [id, successorId] of [
    [own.id, personal],
    [personal, own.id],
  ]) {
    await expect(call('agents.archive', { id, successorId }, scope)).rejects.toThrow('works for the owner personally');
  }

  await expect(call('agents.create', { managerId: 'per_00000000' }, scope)).rejects.toThrow(
    'no longer in the organisation',
  );
  services.people.revoke(ceoId);
  await expect(call('agents.archive', { id: own.id }, scope)).rejects.toThrow('This access was removed.');
  expect(services.agents.list()).toHaveLength(2);
});
