import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import { idle } from '../../day/team-of-models.ts';
import { uiFences } from '../../page/scripted-chat.ts';
import { through } from '../../splits/splitting-company.ts';
import { filesHolding, writeFiles } from '../../support/folder-files.ts';
import type { RuntimeProcess } from '../../support/runtime-process.ts';
import { connectScriptedModel } from '../../support/scripted-company.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { agentNames, chatWith, linesIn, openTodo, ringsAt, say, soon } from './company-calls.ts';
import { type Host, Lab, onHosts } from './lab.ts';
import { teamOnHosts } from './team-on-hosts.ts';
import { joinCompany, otherPc, setUp } from './two-homes.ts';

const online = (pc: RuntimeProcess) => expect.poll(async () => (await otherPc(pc))?.status, soon).toBe('online');
const orders = ({ data }: RuntimeProcess) => readFileSync(join(data, 'workspace', 'orders'), 'utf8');

onHosts('a company lives through a week, with PCs that join, are lost and are replaced', async () => {
  const lab = new Lab();
  lab.gather();
  const { address, play, beginWork } = await teamOnHosts(lab, ['home', 'laptop', 'away']);
  const start = (host: Host, data?: string) => lab.launch(host, { data, fake: false });

  // Monday: a new company. In Secure mode the person is asked.
  const home = await start('home');
  await setUp(home, 'Dana');
  await home.call('settings.update', { security: { mode: 'secure' } });
  await connectScriptedModel(home, address, 'messages');
  const [manager] = await home.call('agents.list');
  const desk = await chatWith(home, manager!.id);
  const hire = (name: string) => ({ tool: 'agents.create', args: { name, role: 'Buyer', instructions: 'I buy.' } });
  play('Manager', hire('Mara'), hire('Ben'), `Both are here.${idle}`);
  await say(home, desk, 'Hire two buyers');
  await expect.poll(() => linesIn(home, desk), soon).toContain('Both are here.');
  const [mara = '', ben = ''] = (await home.call('agents.list')).slice(1).map(({ id }) => id);
  const [maras, bens] = [await chatWith(home, mara), await chatWith(home, ben)];
  play('Mara', { tool: 'tasks.update', args: { status: 'done', result: 'It costs 12 €.' } }, idle);
  const { id: taskId } = await home.call('tasks.create', { title: 'What does paper cost?', to: mara });
  const result = async (pc: RuntimeProcess) => (await pc.call('tasks.get', { id: taskId })).result?.summary;
  await expect.poll(() => result(home), soon).toBe('It costs 12 €.');

  // Tuesday: a second PC, in Trust AI, has everything. Ben moves there in the middle of his work.
  const laptop = await start('laptop');
  await joinCompany(laptop, home, 'myId');
  await laptop.call('settings.update', { security: { mode: 'trust' } });
  await online(home);
  await expect.poll(() => agentNames(laptop), soon).toEqual(['Manager', 'Mara', 'Ben']);
  await expect.poll(() => result(laptop), soon).toBe('It costs 12 €.');
  const laptopId = (await otherPc(home))?.id;
  const moving = await beginWork(home, 'Ben', bens, `The draft stands.${idle}`);
  await home.call('agents.update', { id: ben, patch: { deviceId: laptopId } });
  moving.open();
  for (const pc of [home, laptop])
    await expect.poll(() => linesIn(pc, bens), soon).toEqual(['Go on', 'The draft stands.']);

  // Wednesday: a colleague with a PC of her own sees her chats alone. What an agent does for her is asked in every mode.
  const secret = 'xq-private-xq';
  await say(home, desk, secret);
  await home.call('notes.save', { conversationId: desk, text: secret });
  await home.call('tasks.create', { title: secret, private: true });
  await home.call('secrets.save', { label: secret, kind: 'password', value: `${secret}-value` });
  writeFiles(home.data, { 'memory/company/a.md': secret, 'workspace/diary.md': secret });
  const anns = await start('away');
  await joinCompany(anns, home, 'companyId');
  await expect.poll(() => agentNames(anns), soon).toEqual(['Manager']);
  const ann = (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id ?? '';
  await home.call('people.save', { id: ann, scopes: { spaces: 'all' } });
  await expect.poll(() => agentNames(anns), soon).toEqual(['Manager', 'Mara', 'Ben', 'Manager']);
  expect((await anns.call('people.list')).map(({ title }) => title)).toEqual(['Employee', 'CEO']);
  const annsChat = await chatWith(anns, mara);
  play('Mara', { tool: 'shell.exec', args: { command: 'cat diary.md' } }, `That is not for me to say.${idle}`);
  await say(anns, annsChat, 'What is in the diary?');
  await expect.poll(() => openTodo(laptop, /^Mara \(for Ann\) wants to read/), soon).toBeTruthy();
  await laptop.call('tasks.finish', { id: await openTodo(laptop, /for Ann/), answer: { choice: 'decline' } });
  await expect.poll(() => linesIn(anns, annsChat), soon).toContain('That is not for me to say.');
  lab.cut('away');
  const { id: errand } = await home.call('tasks.create', { title: 'Fetch the parcel', to: ann });

  // Thursday: Ben orders after a question that was answered on two PCs at once. Mara's order needs the person's press.
  const order = { tool: 'shell.exec', args: { command: 'echo paper >> orders' } };
  const ask = { type: 'choice', question: 'Which paper?', options: ['Blue', 'Red'], todo: true };
  play('Ben', `It is late.\n\n${uiFences(ask)}${idle}`, order, `Ordered.${idle}`);
  play('Ben', ({ news }) => (news.includes('answered it before') ? `Blue is ordered, red is not.${idle}` : order));
  await say(home, bens, 'Order paper');
  for (const pc of [home, laptop]) await expect.poll(() => openTodo(pc, /Which paper/), soon).toBeTruthy();
  const questionId = await openTodo(home, /Which paper/);
  lab.cut('laptop');
  await laptop.call('tasks.finish', { id: questionId, answer: { choice: 'Blue' } });
  await home.call('tasks.finish', { id: questionId, answer: { choice: 'Red' } });
  await expect.poll(() => linesIn(laptop, bens), soon).toContain('Ordered.');
  lab.plug('laptop');
  await expect.poll(() => linesIn(home, bens), soon).toContain('Blue is ordered, red is not.');
  expect(orders(laptop)).toBe('paper\n');
  play('Mara', order, `Ordered too.${idle}`);
  await say(laptop, maras, 'Order some more');
  await expect.poll(() => openTodo(laptop, /^Mara asks/), soon).toBeTruthy();
  await laptop.call('tasks.finish', { id: await openTodo(laptop, /^Mara asks/), answer: { choice: 'once' } });
  await expect.poll(() => linesIn(home, maras), soon).toContain('Ordered too.');
  expect(orders(home)).toBe('paper\n');
  play('Ben', through('chat.call', { why: 'It is out' }), idle);
  await say(home, bens, 'Ring me');
  for (const pc of [home, laptop]) await expect.poll(() => ringsAt(pc), soon).toEqual(['It is out']);
  const page = await laptop.connect();
  const { callId } = await page.call('calls.start', { conversationId: bens });
  await page.call('calls.end', { callId });
  await expect.poll(() => ringsAt(home), soon).toEqual([]);

  // Friday: the second PC is lost and removed, while Ben works there and Mara moves there.
  const works = [
    await beginWork(home, 'Ben', bens, `Finished at home.${idle}`),
    await beginWork(home, 'Mara', maras, `Finished here.${idle}`),
  ];
  await home.call('agents.update', { id: mara, patch: { deviceId: laptopId } });
  await home.call('devices.revoke', { id: laptopId });
  for (const work of works) work.open();
  await expect.poll(() => linesIn(home, bens), soon).toContain('Finished at home.');
  await expect.poll(() => linesIn(home, maras), soon).toContain('Finished here.');
  expect(await laptop.call('work.state')).toMatchObject({ stopped: true, removed: true });
  await expect(say(laptop, bens, 'Said by a thief')).rejects.toThrow('removed from the company');
  // The colleague was away all that time.
  lab.plug('away');
  play('Mara', `Welcome back.${idle}`);
  await say(anns, annsChat, 'I am back');
  await expect.poll(() => linesIn(anns, annsChat), { ...soon, timeout: 120_000 }).toContain('Welcome back.');
  expect(filesHolding(anns.data, secret)).toEqual([]);
  // She does what she was given meanwhile, and calls about it. Of the owner's PCs, hers knew the lost one too.
  await expect.poll(() => openTodo(anns, /^Fetch the parcel/), soon).toBe(errand);
  await anns.call('tasks.finish', { id: errand });
  const [hers, danas] = [await anns.connect(), await home.connect()];
  const { callId: call } = await hers.call('calls.start', { conversationId: await chatWith(anns, 'owner') });
  await expect.poll(() => ringsAt(home), soon).toEqual(['You are called into a call']);
  await danas.call('calls.decline', { callId: call });
  await expect.poll(async () => (await hers.call('calls.live')).calls, soon).toEqual([]);

  // Saturday: the company moves to a new PC, and the old one comes back.
  const { path } = await home.call('companies.export', { dir: tempFolder() });
  await Promise.all([home.stop(), laptop.stop()]);
  const empty = await start('laptop');
  await empty.call('system.restore', { path });
  await empty.stop();
  const moved = await start('laptop', empty.data);
  await moved.call('secrets.import', { text: readFileSync(join(path, 'secrets.csv'), 'utf8') });
  await connectScriptedModel(moved, address, 'messages');
  expect((await moved.call('secrets.list')).filter(({ label }) => label === secret)).toHaveLength(1);
  expect(await openTodo(moved, /^Retire this company/)).toBeTruthy();
  expect(await moved.call('tasks.get', { id: errand })).toMatchObject({ status: 'done', assigneeId: ann });
  const old = await start('home', home.data);
  await say(old, bens, 'Only on the old PC');
  expect(await moved.call('devices.list')).toMatchObject([{ self: true }]);

  // Sunday: an update comes while Mara works.
  const work = await beginWork(moved, 'Mara', maras, `Done after the update.${idle}`);
  await moved.stop();
  work.open();
  const updated = await start('laptop', moved.data);
  await expect.poll(() => linesIn(updated, maras), soon).toContain('Done after the update.');
  const all = [...(await linesIn(updated, maras)), ...(await linesIn(updated, bens))];
  expect(all.filter((line) => /Nobody hears|thief|Only on the old/.test(line))).toEqual([]);
  expect(readdirSync(join(updated.data, 'agents')).filter((name) => /^\d/.test(name))).toHaveLength(3);
});
