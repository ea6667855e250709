import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import type { Account } from '../../../common/records/account.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import { anAccount } from '../../models/accounts/account.test-support.ts';
import { postAnswer } from '../../tasks/asks/post-answer.ts';
import { ownersWords } from '../../visibility/whose-words.ts';

const near = 'compatible:llama';
const hosted = 'compatible:cloud';

/** A local server with the model "llama", and a hosted account with "cloud", which the router prefers. */
async function withTwoServers() {
  const listed = ({ id }: Account) => [{ model: id, name: id, efforts: [] }];
  const company = await testTurns({ engine: { listModels: async (account) => listed(account) } });
  const { services, ben, chat, attempts } = company;
  for (const { id } of services.accounts.list()) services.accounts.update(id, { enabled: false });
  const save = (id: string, baseUrl: string) =>
    services.accounts.save(anAccount({ id, label: id, provider: 'compatible', auth: 'none', baseUrl }));
  save('llama', 'http://127.0.0.1:9/v1');
  save('cloud', 'https://cloud.example/v1');
  await services.catalog.refresh({ force: true });
  services.settings.update({ routing: { costMode: 'balanced' } });
  const agent = services.agents.require(ben);
  services.agents.update(ben, { modelPolicy: { ...agent.modelPolicy, prefer: [hosted] } });

  let runs = true;
  vi.spyOn(services.accounts, 'checkNow').mockImplementation(async (id) => {
    if (runs) services.accounts.save({ ...services.accounts.require(id), state: 'ok' });
  });
  const server = async (state: 'on' | 'off') => {
    runs = state === 'on';
    if (!runs) services.accounts.markUnavailable('llama', 'unreachable');
    await services.catalog.flush();
    if (runs) await company.pass(2 * minuteMs);
    await settled();
  };
  const room = chat([ben]);
  const offers = (chatId = room) =>
    services.chats
      .messages(chatId)
      .flatMap(({ meta }) => (meta.status?.details?.offer ? [meta.status.details.offer] : []));
  const letOther = async (conversationId?: string) => {
    callMethod(services, 'models.letOther', { agentId: ben, conversationId });
    await settled();
  };
  /** Which models were asked since the last look, each answering at once. */
  const asked = async () => {
    const models: string[] = [];
    await settled();
    for (let attempt = attempts.shift(); attempt; attempt = attempts.shift()) {
      models.push(attempt.model);
      await attempt.end('Done.');
    }
    return models;
  };
  return { ...company, room, server, offers, letOther, asked };
}

test('the model that the person picked answers their lines, and the agent then goes back to its own', async () => {
  const { say, room, chat, ben, asked } = await withTwoServers();
  say(room, 'Hello');
  expect(await asked()).toEqual(['cloud']);
  say(room, 'A secret', { model: near });
  expect(await asked()).toEqual(['llama']);
  say(chat([ben]), 'Something else');
  expect(await asked()).toEqual(['cloud']);
});

test.each([
  { temperatureSent: true, temperature: 0.2 },
  { temperatureSent: false, temperature: undefined },
])('an answer says at which temperature it was written, if it reached the model: $temperatureSent', async (row) => {
  const { services, say, room, ben, next, answers } = await withTwoServers();
  services.chats.update(room, { settings: { temperatures: { [ben]: 0.2 } } }, humanId);
  say(room, 'Hello');
  const { end } = await next();
  for (const turn of services.turns.runner.live.keys()) turn.show({ temperatureSent: row.temperatureSent });
  await end('Hello!');
  expect(answers(room)[0]?.meta.temperature).toBe(row.temperature);
});

test('a hosted model reads nothing of what was said to one nearby, which knows the whole chat', async () => {
  const { services, say, room, ben, next } = await withTwoServers();
  const read = async (answer: string) => {
    const { system, input, history, runId, end } = await next();
    const tools = toolsOf(services, ben, { runId, conversationId: room });
    const shown = [await tools('chat.read'), await tools('chat.search', { query: 'gout' }), await tools('agents.log')];
    await end(answer);
    const files = ['last-prompt.md', 'last-run.md'].map((name) => join(services.paths.data, 'agents', ben, name));
    return JSON.stringify([system, input, history, shown, files.map((file) => readFileSync(file, 'utf8'))]);
  };
  say(room, 'I go to Rome.');
  await read('By train?');
  say(room, 'I have gout.', { model: near });
  expect(await read('Eat no offal.')).toMatch(/to Rome.*By train.*gout/);
  say(room, 'Yes, by train.');
  const hosted = await read('At nine.');
  expect(hosted).not.toMatch(/gout\.|offal/);
  expect(hosted).toMatch(/to Rome.*By train.*Yes, by train.*2 lines left out/);
  say(room, 'May I eat fish?', { model: near });
  expect(await read('A little.')).toMatch(/gout.*offal.*Yes, by train.*At nine.*fish/);
});

test('what waits for a model at home, or was said to it, is for no turn whose context may go on elsewhere', async () => {
  const { services, say, room, chat, ben, next, server } = await withTwoServers();
  const side = chat([ben]);
  await server('off');
  say(side, 'I have gout.', { model: near });
  say(room, 'Hello');
  const hosted = await next();
  expect(hosted.model).toBe('cloud');
  expect(hosted.system.volatile).toContain(`${side} · `);
  expect(hosted.system.volatile).not.toContain('gout');
  await hosted.end('Hi');
  await server('on');
  await (await next()).end('Eat no offal.');

  // Only now does it work at home, while "cloud" is away, which then goes on from what this turn reads.
  services.accounts.markUnavailable('cloud', 'unreachable');
  say(chat([ben]), 'And here?');
  const { runId, model } = await next();
  expect(model).toBe('llama');
  const read = await toolsOf(services, ben, { runId, conversationId: side })('chat.read');
  expect(read.text).toContain('2 lines left out');
  expect(read.text).not.toContain('gout');
});

test('a line for another model is not handed to the turn that runs, nor one that comes as the turn begins', async () => {
  const { services, say, room, next, asked } = await withTwoServers();
  const steer = vi.spyOn(services.engines.get('fake'), 'steer').mockResolvedValue(true);
  say(room, 'Hello');
  const running = await next();
  say(room, 'A secret', { model: near });
  await settled();
  expect(steer).not.toHaveBeenCalled();
  await running.end('Hi');
  expect(await asked()).toEqual(['llama']);

  const look = vi.spyOn(services.subconscious, 'beforeTurn').mockImplementationOnce(async () => {
    say(room, 'One more secret', { model: near });
    return undefined;
  });
  say(room, 'And now?');
  expect(await asked()).toEqual(['llama']);
  expect(look).toHaveBeenCalled();
});

test('while the picked model is away the person is asked once, its lines wait, and other work goes on', async () => {
  const { say, room, chat, ben, server, offers, asked, letOther, pass } = await withTwoServers();
  await server('off');
  say(room, 'A secret', { model: near });
  const other = chat([ben]);
  say(other, 'Something else');
  expect(await asked()).toEqual(['cloud']);
  await pass(minuteMs);
  expect(offers()).toEqual([{ agentId: ben, conversationId: room, model: 'cloud' }]);
  expect(offers(other)).toEqual([]);

  await letOther(room);
  expect(await asked()).toEqual(['cloud']);
  say(room, 'Another secret', { model: near });
  expect(await asked()).toEqual([]);
  await server('on');
  expect(await asked()).toEqual(['llama']);
});

test('an answer that failed is tried again by the model that the person picked since, and only they can', async () => {
  const { services, say, room, ben, next, answers, asked } = await withTwoServers();
  say(room, 'A secret', { model: near });
  const { model, runId, end } = await next();
  await end({ stop: 'error', error: { code: 'bad_request', message: 'Too hard.', details: { noUse: true } } });
  const retry = { messageId: answers(room)[0]!.id, model: hosted };
  const own = { kind: 'owner', agentId: ben, runId } as const;
  await expect(callMethod(services, 'messages.retry', retry, own)).rejects.toThrow('Only the person');
  await callMethod(services, 'messages.retry', retry);
  expect([model, ...(await asked())]).toEqual(['llama', 'cloud']);
});

test('an answer to a question of the picked model goes to that model', async () => {
  const { services, say, room, answers, asked } = await withTwoServers();
  say(room, 'A secret', { model: near });
  expect(await asked()).toEqual(['llama']);
  const ask = { by: humanId, message: answers(room).at(-1), conversationId: room, blockKey: 'which' };
  postAnswer(services, { ...ask, text: 'This one', summary: '', receiptKey: 'which', files: [], wake: true });
  expect(await asked()).toEqual(['llama']);
});

test('a reminder does not wait with its chat for the picked model, nor does another model read what waits', async () => {
  const { services, say, room, ben, next, server, offers, asked, letOther, pass } = await withTwoServers();
  await server('off');
  say(room, 'I have gout.', { model: near });
  expect(await asked()).toEqual([]);
  const reminder = { ownerId: ben, kind: 'reminder', title: 'Medicine', conversationId: room } as const;
  services.scheduler.create({ ...reminder, spec: { at: services.clock.now() + minuteMs } });
  await pass(minuteMs);
  const { model, text, system, history, end } = await next();
  expect([model, text]).toEqual(['cloud', expect.stringContaining('Medicine')]);
  expect(JSON.stringify([text, system, history])).not.toContain('gout');
  await end('Take your medicine.');
  expect(await asked()).toEqual([]);
  expect(offers().length).toBe(2);
  await letOther(room);
  expect((await next()).text).toContain('gout');
});

test('work that goes on from an answered line waits for its model too, until the person lets another', async () => {
  const { services, say, room, ben, server, offers, asked, letOther } = await withTwoServers();
  say(room, 'A secret', { model: near });
  expect(await asked()).toEqual(['llama']);
  await server('off');
  services.wakes.wake({
    wokenBy: ownersWords,
    agentId: ben,
    reason: 'child',
    conversationId: room,
    note: 'A part of the secret ended.',
  });
  expect(await asked()).toEqual([]);
  expect(offers().length).toBe(1);
  await letOther(room);
  expect(await asked()).toEqual(['cloud']);
});

test.each(['the agent', 'the Work model'])(
  'a local model pinned for %s is replaced after a yes, until it runs again',
  async (by) => {
    const { services, say, room, ben, server, offers, asked, letOther } = await withTwoServers();
    if (by === 'the agent') services.agents.update(ben, { modelPolicy: { pin: near } });
    else services.settings.update({ routing: { work: near } });
    say(room, 'Hello');
    expect(await asked()).toEqual(['llama']);
    await server('off');
    say(room, 'Still there?');
    expect(await asked()).toEqual([]);
    expect(offers()).toMatchObject([{ model: 'cloud' }]);
    await letOther(room);
    expect(await asked()).toEqual(['cloud']);
    say(room, 'And now?');
    expect(await asked()).toEqual(['cloud']);

    await server('on');
    say(room, 'And now?');
    expect(await asked()).toEqual(['llama']);
    await server('off');
    say(room, 'Gone again?');
    expect(await asked()).toEqual([]);
  },
);

test('a line to two agents has the resting model of each asked', async () => {
  const { services, say, chat, ben, ida, asked } = await withTwoServers();
  services.agents.update(ida, { modelPolicy: { pin: near } });
  const room = chat([ben, ida]);
  services.accounts.markLimited('llama', services.clock.now() + 5 * minuteMs);
  say(room, 'Hello @Ben and @Ida');
  expect((await asked()).sort()).toEqual(['cloud', 'llama']);
});

test('each agent that a line addresses answers it on what is picked for it in the chat', async () => {
  const { services, say, chat, ben, ida, asked } = await withTwoServers();
  services.agents.update(ida, { modelPolicy: { prefer: [hosted] } });
  const room = chat([ben, ida], { settings: { modelHints: { [ida]: near } } });
  say(room, 'Hello @Ben and @Ida');
  expect((await asked()).sort()).toEqual(['cloud', 'llama']);

  // Words for a model at home are for none elsewhere.
  const home = chat([ben, ida], { settings: { modelHints: { [ben]: near, [ida]: hosted } } });
  say(home, 'A secret, @Ben and @Ida');
  expect(await asked()).toEqual(['llama', 'llama']);
});

/** Ben has split what the person told a model at home alone, while both servers run. */
async function withPartsAtHome() {
  const company = await withTwoServers();
  const { services, say, room, ben, next } = company;
  say(room, 'A secret', { model: near });
  const origin = await next();
  const parts = ['Hotels', 'Trains'].map((title) => ({ title, brief: `Do ${title}`, needs: 'check' }));
  const caller = { agentId: ben, runId: origin.runId, thread: 'main', conversationId: room };
  services.splits.create(caller, { goal: 'The trip', parts });
  return { ...company, origin };
}

test('parts of what was told at home work there, and no other turn hears of them', async () => {
  const { services, say, room, ben, origin, next } = await withPartsAtHome();
  await origin.end('On it.');
  const [hotels, trains] = [await next(), await next()];
  expect([hotels.model, trains.model]).toEqual(['llama', 'llama']);
  say(room, 'Something else');
  const other = await next();
  expect([other.model, other.system.volatile]).toEqual(['cloud', expect.not.stringContaining('Hotels')]);
  await hotels.end('The Ritz');
  const results = () => toolsOf(services, ben, { runId: other.runId })('agents.split_results', {});
  expect((await results()).text).toBe('I have no split results yet.');
  await other.end('Fine.');
  const merging = await next();
  expect([merging.model, merging.text]).toEqual(['llama', expect.stringContaining('The Ritz')]);
  await merging.end('');
  await trains.end('The 8:15');
  await (await next()).end('The Ritz, then the 8:15.');
});

test('the person can have parts at home stopped by whichever model answers', async () => {
  const { services, say, room, ben, origin, next } = await withPartsAtHome();
  await origin.end('On it.');
  await next();
  await next();
  say(room, 'Stop all that');
  const other = await next();
  expect([other.model, other.system.volatile]).toEqual(['cloud', expect.stringContaining('ends all my groups')]);
  await other.callTool('agents.split_tell', { to: 'all', stop: true }, 'call_1');
  const parts = services.splits.list({ agentId: ben }).flatMap(({ splits }) => splits);
  expect(parts.map(({ status }) => status)).toEqual(['stopped', 'stopped']);
});

test('results from home stay there when their agent moves to another PC', async () => {
  const { services, ben, origin, next } = await withPartsAtHome();
  await origin.end('On it.');
  const [hotels] = [await next(), await next()];
  await hotels.end('The Ritz');
  services.splits.leave(ben);
  expect(services.wakes.list(ben).at(-1)?.note).toContain('what they brought back stays there');
});

test('after a yes, other models do the parts that a picked one cannot, and answer with them', async () => {
  const { services, ben, room, say, origin, server, offers, letOther, next, answers } = await withPartsAtHome();
  await server('off');
  await origin.end('On it.');
  await settled();
  expect(offers()).toMatchObject([{ model: 'cloud' }]);
  expect(services.splits.list({ agentId: ben })[0]?.splits[0]?.error).toContain('llama is not running');
  await letOther(room);
  const [hotels, trains] = [await next(), await next()];
  await hotels.end('The Ritz');
  const merging = await next();
  expect([hotels, trains, merging].map(({ model }) => model)).toEqual(['cloud', 'cloud', 'cloud']);
  expect(merging.text).toContain('The Ritz');
  await merging.end('');
  await trains.end('The 8:15');
  await (await next()).end('All found.');
  expect(answers(room).at(-1)).toMatchObject({ body: 'All found.' });
  say(room, 'Which hotel?');
  const { runId } = await next();
  const known = await toolsOf(services, ben, { runId })('agents.split_results', {});
  expect(known.text).toContain('The Ritz');
});

test('what parts have brought back at home is merged elsewhere only after a yes', async () => {
  const { say, room, origin, server, letOther, next, asked, offers } = await withPartsAtHome();
  await origin.end('On it.');
  const [hotels, trains] = [await next(), await next()];
  say(room, 'Something else');
  const other = await next();
  await hotels.end('The Ritz');
  await trains.end('The 8:15');
  await server('off');
  await other.end('Fine.');
  expect([await asked(), offers().length]).toEqual([[], 1]);
  await letOther(room);
  const merging = await next();
  expect([merging.model, merging.text]).toEqual(['cloud', expect.stringContaining('The Ritz')]);
  await merging.end('Both found.');
});

test('words stay at home when the pinned server was removed; a server on the web may be the home', async () => {
  const { services, say, room, ben, asked, offers } = await withTwoServers();
  services.agents.update(ben, { modelPolicy: { pin: near } });
  await services.accounts.remove('llama');
  await services.catalog.refresh({ force: true });
  say(room, 'Hello');
  expect(await asked()).toEqual([]);
  expect(offers()).toMatchObject([{ model: 'cloud' }]);

  services.accounts.update('cloud', { ownServer: true });
  say(room, 'Hello again');
  expect(await asked()).toEqual(['cloud']);
});

test('a local model that fails in the middle of its work hands it to no other', async () => {
  const { say, room, next, asked, offers, answers, services } = await withTwoServers();
  say(room, 'A secret', { model: near });
  const error = { code: 'unavailable', message: 'Could not reach the model.', details: { unreachable: true } } as const;
  vi.mocked(services.accounts.checkNow).mockResolvedValue();
  await (await next()).end({ stop: 'error', error });
  expect(await asked()).toEqual([]);
  expect([offers().length, answers(room)]).toEqual([1, []]);
});

test('helper calls and parts go where the words of their turn may go', async () => {
  const { services, say, room, next, ben } = await withTwoServers();
  const { boundWords } = await import('../../models/helper-calls/bound-words.ts');
  const { partRoute } = await import('./part-route.ts');
  say(room, 'A secret', { model: near });
  const turn = await next();
  expect(boundWords(services, ben)).toEqual({ picked: near });
  const facts = { splitId: 's', parentRunId: turn.runId, parentThread: 'main', context: 'brief' } as never;
  const part = partRoute(services, services.agents.require(ben), facts, 'Count them');
  expect(await services.router.route(part)).toMatchObject({ modelId: near, bound: 'model' });
  await turn.end('Done.');
  expect(boundWords(services, ben)).toEqual({});
  services.settings.update({ routing: { work: near } });
  expect(boundWords(services, ben)).toEqual({ nearby: true });
  expect(boundWords(services, humanId)).toEqual({});
});
