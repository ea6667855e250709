import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { asObject } from '../../../common/json.ts';
import { attachmentOf } from '../../../common/records/message.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { dayMs, hourMs, minuteMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { colleagueMaySeeFile } from '../../visibility/colleague-files.ts';
import { CompanyOfMembers, type PlayedPc } from './company-of-members.test-support.ts';
import { shareLineFiles } from './files-across.ts';
import { lineHolder } from './line-holder.ts';

const put = ({ services }: PlayedPc, text: string) => services.files.put(Buffer.from(text), `${text}.txt`);
const say = async (pc: PlayedPc, conversationId: string, text: string, authorId = humanId) => {
  const file = await put(pc, text);
  pc.services.chats.send({ conversationId, authorId, body: '', attachments: [attachmentOf(file)] });
  return file.id;
};
const chat = (pc: PlayedPc, title: string, people: string[] = []) =>
  pc.services.chats.create({ title, agentIds: [], people, createdBy: humanId }).id;
const textOn = ({ services: { files } }: PlayedPc, id: string) =>
  existsSync(files.path(id)) ? `${files.get(id)?.name}: ${readFileSync(files.path(id), 'utf8')}` : undefined;

test('a colleague’s PC and the company’s have the files of the lines that both have, and get no others', async () => {
  const { company, home, anns, bobs, ann } = await CompanyOfMembers.start();
  for (const { services, gates } of company.pcs) shareLineFiles(services, gates);
  const [shared, closed] = [chat(home, 'Launch', [ann]), chat(home, 'Salaries')];
  const secret = await say(home, closed, 'secret');
  const plan = await say(home, shared, 'plan');
  await company.meet();
  const diary = await say(anns, chat(anns, 'Diary'), 'diary');
  const sketch = await say(anns, shared, 'sketch');
  await company.settle();
  await expect.poll(() => [textOn(anns, plan), textOn(home, sketch)]).toEqual(['plan.txt: plan', 'sketch.txt: sketch']);
  expect(home.services.media.library.get(sketch)?.conversationId).toBe(shared);

  const ask = (from: PlayedPc, to: PlayedPc, id: string) =>
    from.services.devices.call(to.id, 'files.ofLine', { id, offset: 0 });
  for (const [from, to, id] of [
    [anns, home, secret],
    [bobs, home, plan],
    [home, anns, diary],
    [bobs, anns, plan],
  ] as const)
    await expect(ask(from, to, id)).rejects.toThrow('not here');
});

test('a colleague’s line comes with a file that the company has too, but not with the mere number of one', async () => {
  const { company, home, anns, bobs, ann, bob } = await CompanyOfMembers.start();
  for (const { services, gates } of company.pcs) shareLineFiles(services, gates);
  const [withAnn, withBob] = [chat(home, 'Launch', [ann]), chat(home, 'Prices', [bob])];
  const prices = await say(home, chat(home, 'Board'), 'prices');
  await company.meet();
  const file = { fileId: prices, name: 'guessed.txt', mime: 'text/plain', size: 6 };
  bobs.services.chats.send({ conversationId: withBob, authorId: humanId, body: 'Open it', attachments: [file] });
  await say(anns, withAnn, 'prices');
  await company.settle();
  const attached = () =>
    [withAnn, withBob]
      .flatMap((id) => home.services.chats.messages(id))
      .flatMap(({ authorId, attachments }) => attachments.map(({ name }) => [authorId, name]));
  await expect.poll(attached).toEqual([[ann, 'prices.txt']]);
  await company.settle();
  expect([ann, bob].map((personId) => colleagueMaySeeFile(home.services.db, personId, prices))).toEqual([true, false]);
});

test('a to-do that a member does with a file is done once the company has the file, in one answer', async () => {
  const { company, home, anns, bobs, ann, bob } = await CompanyOfMembers.start();
  for (const { services, gates } of company.pcs) shareLineFiles(services, gates);
  const mara = home.services.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const members = { agentIds: [mara], people: [ann, bob], createdBy: humanId };
  const shared = home.services.chats.create({ title: 'Fair', ...members }).id;
  const ask = (assigneeId: string) =>
    home.services.tasks.create({
      title: 'The signed form',
      createdBy: mara,
      conversationId: shared,
      assigneeKind: 'human',
      assigneeId,
      widget: { type: 'upload', title: 'The signed form' },
    }).id;
  const [hers, his] = [ask(ann), ask(bob)];
  const prices = await say(home, chat(home, 'Board'), 'prices');
  await company.meet();
  const form = await put(anns, 'form');
  await callMethod(anns.services, 'tasks.finish', { id: hers, answer: { files: [form.id] } });
  // Bob has heard the number of a file that is not for him.
  bobs.services.tasks.finish(
    his,
    {
      status: 'done',
      summary: 'Uploaded',
      evidence: [{ kind: 'file', label: 'a', ref: prices }],
      answer: { files: [prices] },
    },
    humanId,
  );
  await company.settle();
  await expect.poll(() => textOn(home, form.id)).toBe('form.txt: form');
  await company.settle();
  const answers = ({ services }: PlayedPc) =>
    services.chats
      .messages(hers)
      .flatMap(({ kind, body, attachments }) => (kind === 'answer' ? [[body, attachments.length]] : []));
  expect([home, anns].map(answers)).toEqual([[['Uploaded form.txt', 1]], [['Uploaded form.txt', 1]]]);
  expect([hers, his].map((id) => home.services.tasks.require(id).status)).toEqual(['done', 'open']);
  // A while later, nobody waits for his PC to show it any more.
  company.clock.advance(3 * minuteMs);
  await company.meet(home, bobs);
  const atBobs = async () => {
    await company.settle(300);
    return bobs.services.tasks.require(his).status;
  };
  await expect.poll(atBobs).toBe('open');
  expect(colleagueMaySeeFile(home.services.db, bob, prices)).toBe(false);
});

test('a colleague’s PC that names one file in many lines is asked for a piece at a time', async () => {
  const { company, home, bobs, bob } = await CompanyOfMembers.start();
  const shared = chat(home, 'Prices', [bob]);
  const fileId = await say(home, chat(home, 'Board'), 'prices');
  await company.meet();
  const { devices } = home.services;
  const answers: (() => void)[] = [];
  const { call } = devices;
  devices.call = (id, method, ...rest) =>
    method === 'files.ofLine'
      ? new Promise((_, reject) => answers.push(() => reject(new Error('Not now.'))))
      : call(id, method, ...rest);
  const attachments = [{ fileId, name: 'guessed.txt', mime: 'text/plain', size: 6 }];
  for (const body of ['1', '2', '3'])
    bobs.services.chats.send({ conversationId: shared, authorId: humanId, body, attachments });
  await company.settle();
  await expect.poll(() => answers.length).toBe(1);
  answers[0]?.();
  await expect.poll(() => answers.length).toBe(2);
});

test('a file that is longer than its line says waits until somebody opens it', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  for (const { services, gates } of company.pcs) shareLineFiles(services, gates);
  const shared = chat(home, 'Launch', [ann]);
  await company.meet();
  const asked: unknown[] = [];
  company.onSaid = ({ from, method, what }) => from === home && method === 'files.ofLine' && asked.push(what);
  const film = await anns.services.files.put(Buffer.alloc(2 * mebibyte, 'A long film. '), 'film.bin');
  const attachments = [{ ...attachmentOf(film), size: 12 }];
  anns.services.chats.send({ conversationId: shared, authorId: humanId, body: 'Tiny', attachments });
  await company.settle();
  const { services } = home;
  const look = (asked?: boolean) => callMethod(services, 'files.get', { id: film.id, asked });
  await expect(look()).rejects.toThrow('2.0 MB long: it comes once you open it in its chat');
  expect(asked).toEqual([
    { id: film.id, offset: 0 },
    { id: film.id, offset: 0 },
  ]);
  const { blobs } = services.paths;
  expect([existsSync(services.files.path(film.id)), existsSync(join(blobs, 'tmp', `${film.id}.part`))]).toEqual([
    false,
    false,
  ]);
  expect(await look(true)).toMatchObject({ name: 'film.bin', size: film.size });
  expect(existsSync(services.files.path(film.id))).toBe(true);
});

test('whoever sends file after file brings a day’s share, and the rest later or once it is opened', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  for (const { services, gates, timers } of company.pcs) shareLineFiles(services, gates, timers);
  const shared = chat(home, 'Launch', [ann]);
  await company.meet();
  const { devices } = home.services;
  const { call } = devices;
  devices.call = async () => ({ data: 'x'.repeat(2 ** 28) }) as never;
  const holder = lineHolder(home.services, { id: anns.id, personId: ann }, '');
  for (let pieces = 0; pieces < 20; pieces++) await holder.get(0);
  devices.call = call;
  const [plan, sketch] = [await say(anns, shared, 'plan'), await say(anns, shared, 'sketch')];
  await company.settle();
  const here = () => [plan, sketch].map((id) => textOn(home, id));
  expect(here()).toEqual([undefined, undefined]);
  await callMethod(home.services, 'files.get', { id: plan, asked: true });
  expect(here()).toEqual(['plan.txt: plan', undefined]);
  company.clock.advance(dayMs);
  await company.timers.pass(hourMs);
  await expect.poll(here).toEqual(['plan.txt: plan', 'sketch.txt: sketch']);
});

test('a to-do that a member did with a long file is done, and the file comes once it is opened', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  for (const { services, gates } of company.pcs) shareLineFiles(services, gates);
  const createdBy = home.services.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const members = { agentIds: [createdBy], people: [ann], createdBy: humanId };
  const { id: conversationId } = home.services.chats.create({ title: 'Fair', ...members });
  const task = { title: 'The film', createdBy, conversationId, widget: { type: 'upload', title: 'The film' } };
  const { id } = home.services.tasks.create({ ...task, assigneeKind: 'human', assigneeId: ann });
  await company.meet();
  const { devices } = home.services;
  const { call } = devices;
  const size = 200 * mebibyte;
  devices.call = async (pc, method, ...rest) => {
    const answer = await call(pc, method, ...rest);
    return method === 'files.ofLine' ? ({ ...asObject(answer), size } as never) : answer;
  };
  const film = await put(anns, 'film');
  await callMethod(anns.services, 'tasks.finish', { id, answer: { files: [film.id] } });
  const status = async () => {
    await company.settle(300);
    return home.services.tasks.require(id).status;
  };
  await expect.poll(status).toBe('done');
  expect(home.services.files.get(film.id)).toMatchObject({ name: 'film.txt', size });
  expect(textOn(home, film.id)).toBeUndefined();
});

test('a long file of one colleague comes for another who opens it', async () => {
  const { company, home, anns, bobs, ann, bob } = await CompanyOfMembers.start();
  for (const { services, gates } of company.pcs) shareLineFiles(services, gates);
  const shared = chat(home, 'Launch', [ann, bob]);
  await company.meet();
  const film = await put(anns, 'film');
  const size = 200 * mebibyte;
  anns.services.chats.send({
    conversationId: shared,
    authorId: humanId,
    body: 'Look',
    attachments: [{ ...attachmentOf(film), size }],
  });
  const { devices } = home.services;
  const { call } = devices;
  const asked: unknown[] = [];
  devices.call = async (pc, method, params, ...rest) => {
    if (method !== 'files.ofLine') return call(pc, method, params, ...rest);
    asked.push((params as { offset: number }).offset);
    return (asked.length > 1 ? undefined : { data: Buffer.alloc(mebibyte).toString('base64'), size }) as never;
  };
  await company.settle();
  expect(asked).toEqual([]);
  const opened = bobs.services.devices.call(home.id, 'files.ofLine', { id: film.id, offset: 0 });
  await expect(opened).rejects.toThrow('not here');
  expect(asked.slice(0, 2)).toEqual([0, mebibyte]);
});

test('a line that was held up by its file is not taken in the numbers that it came in, once they have moved', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  for (const { services, gates } of company.pcs) shareLineFiles(services, gates);
  const shared = chat(home, 'Launch', [ann]);
  await say(home, chat(home, 'Board'), 'prices');
  await company.meet();
  const { devices, sync, chats } = home.services;
  const { call } = devices;
  const compared = vi.fn();
  devices.call = async (id, method, ...rest) => {
    const answer = await call(id, method, ...rest);
    if (method !== 'files.ofLine') return answer;
    sync.records.epoch++;
    compared();
    return answer;
  };
  await say(anns, shared, 'prices');
  await company.settle();
  await expect.poll(() => compared.mock.calls.length).toBeGreaterThan(0);
  await company.settle();
  expect(chats.messages(shared).filter(({ authorId }) => authorId === ann)).toEqual([]);
});

test('a colleague’s line comes without its file when their PC never shows it', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  const shared = chat(home, 'Launch', [ann]);
  const [plan, prices] = [await say(home, chat(home, 'Board'), 'plan'), await say(home, chat(home, 'Board'), 'prices')];
  await company.meet();
  const attachments = [plan, prices].map((fileId) => ({ fileId, name: 'mine.txt', mime: 'text/plain', size: 6 }));
  for (const body of ['Have a look', ''])
    anns.services.chats.send({ conversationId: shared, authorId: humanId, body, attachments });
  const said = () =>
    home.services.chats
      .messages(shared)
      .map((line) => [line.body, line.attachments])
      .sort();
  await company.settle(minuteMs);
  expect(said()).toEqual([]);
  await company.settle(2 * minuteMs);
  expect(said()).toEqual([
    ['Have a look', []],
    ['mine.txt (this file did not arrive)', []],
  ]);
});
