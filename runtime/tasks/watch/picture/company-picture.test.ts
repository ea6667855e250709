import { expect, onTestFinished, test, vi } from 'vitest';
import { securityOrigin } from '../../../../common/records/is-request.ts';
import { hourMs, minuteMs } from '../../../../common/time/durations.ts';
import { Scheduler } from '../../schedules/scheduler.ts';
import { readCompanyPicture } from '../company-picture-file.ts';
import { watchedCompany } from '../watched-company.test-support.ts';
import { startCompanyPicture, writeCompanyPicture } from './company-picture.ts';
import type { PictureModel } from './picture-model.ts';

const picture = '## Who is on what\nBen – the spring catalogue; new: prices';

async function picturing() {
  const company = await watchedCompany();
  const { services, chat, mara, ben, ida, theo } = company;
  const model = vi.fn<PictureModel>(async () => ({ text: `\`\`\`md\n${picture}\n\`\`\``, model: 'small one' }));
  return {
    ...company,
    model,
    everybody: chat([mara, ben, ida, theo]),
    input: () => model.mock.lastCall?.[0].input ?? '',
    stored: () => readCompanyPicture(services.paths.data),
    write() {
      services.clock.advance(minuteMs);
      return writeCompanyPicture(services, model, new AbortController().signal);
    },
  };
}

test('the model reads what the whole company may know, and nothing private', async () => {
  const { services, add, say, chat, write, input, stored, everybody, ben, ida } = await picturing();
  services.secrets.redact = (text) => text.replaceAll('hunter2', '•••');
  const home = services.agents.spaces.save({ name: 'Home', kind: 'private' }).id;
  const butler = services.agents.create({ name: 'Secret butler', spaceId: home, createdBy: 'human' }).id;
  const task = add('Catalogue', { assigneeId: ben, kind: 'quest' });
  const room = (taskId: string) => services.chats.create({ id: taskId, agentIds: [ben], createdBy: 'human' }).id;
  say(room(task), 'Prices are in:\n```json\n{}\n```', { authorId: ben });
  services.clock.advance(1000);
  say(everybody, 'Launch on Friday, code hunter2');

  say(chat([ben]), 'Secret one-to-one');
  say(chat([ben, ida]), 'Secret of some');
  say(room(add('Secret to-do', { private: true })), 'Secret room');
  say(task, 'Secret step', { taskId: add('Secret step', { private: true, parentId: task }) });
  add('Secret part', { parentId: add('Secret quest', { private: true, kind: 'quest' }) });
  add('Secret errand', { parentId: add('Secret of the butler', { assigneeId: butler, kind: 'quest' }) });
  add('Secret at home', { spaceId: home });
  add('Secret butler wants to read a file', { origin: securityOrigin });
  const former = chat([butler, ...services.agents.list().map(({ id }) => id)]);
  services.chats.setMembers(former, { remove: [butler] }, 'human');
  say(former, 'Secret where the butler was');

  expect(await write()).toBe('written');
  expect(input()).toBe(`Now: 02/03, 10:01. The person: the person.

## Team
- Mara
- Ben
- Ida
- Theo

## My previous picture
(none yet)

## Task changes since then
- new: "Catalogue" – Ben (from the person (person))

## The person's open asks and what waits on them
- "Catalogue" – with Ben

## New lines since then
### Chat "Launch"
02/03, 10:00 the person (person): Launch on Friday, code •••

### Task "Catalogue" (owner Ben)
02/03, 10:00 Ben: Prices are in: [block]`);
  const now = services.clock.now();
  expect(stored()).toEqual({
    text: `As of Mon 02/03, 10:01.\n\n${picture}`,
    at: now,
    through: now,
    model: 'small-one',
  });
});

test('no line is read twice, and none is lost that was still being written', async () => {
  const { services, say, write, input, stored, model, everybody, ben } = await picturing();
  expect(await write()).toBe('skipped');
  say(everybody, 'First');
  await write();
  services.clock.advance(1000);
  const { id } = say(everybody, 'Slow', { authorId: ben });
  services.db.run("UPDATE messages SET state = 'streaming' WHERE id = ?", [id]);
  expect(await write()).toBe('unchanged');
  expect(stored()?.at).toBe(services.clock.now());
  expect(model).toHaveBeenCalledOnce();

  services.db.run("UPDATE messages SET state = 'final'");
  await write();
  expect(input()).toContain(picture);
  expect(input().split('## New lines')[1]).toMatch(/"Launch"\n[^\n]* Ben: Slow$/);
});

test('of a long chat only the end is read, with its quiet lines', async () => {
  const { services, say, write, input, everybody } = await picturing();
  say(everybody, 'Two thousand lines ago');
  services.db.run('UPDATE conversations SET last_seq = last_seq + 1998 WHERE id = ?', [everybody]);
  services.clock.advance(1000);
  for (const body of ['News', 'More']) say(everybody, body, { silent: true });
  await write();
  expect(input().split('## New lines')[1]).toMatch(/"Launch"\n[^\n]*: News\n[^\n]*: More$/);
});

test('a busy company and a talkative model stay within their room', async () => {
  const { services, say, chat, write, input, stored, model } = await picturing();
  const agentIds = services.agents.list().map(({ id }) => id);
  services.db.tx(() => {
    for (let n = 0; n < 50; n++) {
      const id = chat(agentIds);
      for (let line = 0; line < 4; line++) say(id, 'word '.repeat(99), { authorId: agentIds[0], deliver: false });
    }
  });
  model.mockResolvedValue({ text: 'A whole line.\n'.repeat(400), model: '' });
  await write();
  expect(input().match(/^### .*\n\(3 earlier new lines left out\)$/gm)).toHaveLength(38);
  expect(input().match(/Chat "Launch" \(4\)/g)).toHaveLength(12);
  expect(input().length).toBeLessThan(16_000);
  expect(stored()?.text).toMatch(/^.{3980,3995}line\.$/s);
});

test('it is written five minutes after the start and then every three hours; a bad answer leaves the old one', async () => {
  const { services, timers, say, stored, model, everybody } = await picturing();
  services.scheduler = new Scheduler(services, { timers });
  services.scheduler.start();
  onTestFinished(() => services.scheduler.stop());
  const stop = startCompanyPicture(services, model);
  say(everybody, 'News');
  await timers.pass(5 * minuteMs);
  const first = stored();
  expect(first?.at).toBe(services.clock.now());

  await timers.pass(hourMs);
  say(everybody, 'More news');
  model.mockResolvedValueOnce({ text: 'Nothing to say.', model: 'm' });
  await timers.pass(2 * hourMs);
  model.mockImplementation(({ signal }) => new Promise((_, fail) => signal.addEventListener('abort', fail)));
  await timers.pass(3 * hourMs);
  stop();
  await timers.pass(4 * hourMs);
  expect(model).toHaveBeenCalledTimes(3);
  expect(stored()).toEqual(first);
  expect(services.log.problems()).toEqual(['company picture not written']);
});
