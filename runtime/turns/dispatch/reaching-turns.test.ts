import { expect, test } from 'vitest';
import { hourMs } from '../../../common/time/durations.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import { sample } from '../../media/samples.test-support.ts';

const call = { type: 'tool_start', callId: 'c1', name: 'model.set', args: {}, own: false } as const;

test('no turn starts while any key is held', async () => {
  const { services, chat, say, next, attempts, ben } = await testTurns();
  const { dispatcher, turns } = services;
  for (const key of ['call', 'move']) dispatcher.hold(ben, key, hourMs);
  say(chat([ben]), 'Hello');
  expect([dispatcher.release(ben, 'call'), dispatcher.release(ben, 'call')]).toEqual([true, false]);
  await settled();
  expect(attempts).toEqual([]);
  dispatcher.hold(ben, 'move', 1);
  await expect.poll(() => attempts).toHaveLength(1);
  expect([...turns.accountsInUse()]).toEqual([[(await next()).account.id, 1]]);
});

test('a turn goes on in a new one after its open call, with the wish for that one, but not for ever', async () => {
  const { services, chat, say, next, answers, ben } = await testTurns();
  const room = chat([ben]);
  say(room, 'Think hard');
  let turn = await next();
  for (let round = 0; round < 5; round++) {
    turn.onEvent(call);
    expect(services.turns.continueNow(ben, turn.runId, 'I think harder now.', { effort: 'high' })).toBe(true);
    expect(turn.signal.aborted).toBe(false);
    turn.onEvent({ type: 'tool_end', callId: 'c1', ok: true });
    turn = await next();
    expect(turn).toMatchObject({ effort: 'high', text: expect.stringMatching(/I think harder now\..*Think hard/s) });
  }
  expect(services.turns.continueNow(ben, turn.runId, 'Once more')).toBe(false);
  await turn.end('Done <idle/>');
  expect(answers(room)).toMatchObject([{ body: 'Done' }]);
  say(room, 'Easy one');
  expect((await next()).effort).toBe('medium');
});

test('an agent that leaves takes its work along', async () => {
  const { services, chat, say, next, ben } = await testTurns();
  say(chat([ben]), 'Hello');
  const { runId } = await next();
  services.dispatcher.hold(ben, 'move', hourMs);
  expect(await services.turns.leave(ben, 'I am on the laptop now.', runId)).toBe(true);
  expect(services.runs.get(runId)).toMatchObject({ status: 'interrupted', error: 'I moved to another PC.' });
  services.dispatcher.release(ben, 'move');
  expect((await next()).text).toMatch(/I am on the laptop now\..*Hello/s);
});

test('the words of a call enter the running turn, and the call’s chat is woken', async () => {
  const steered: string[] = [];
  const steer = async (_: string, text: string) => steered.push(text) > 0;
  const { services, chat, say, next, ben } = await testTurns({ engine: { steer } });
  const callChat = chat([ben]);
  expect(await services.turns.relay(ben, callChat, 'Early', 'next')).toBe(false);
  say(chat([ben]), 'Hello');
  await next();
  expect(await services.turns.relay(ben, callChat, 'Faster!', 'now')).toBe(true);
  expect(steered).toEqual(['Faster!']);
  expect(services.wakes.list(ben).map(({ conversationId }) => conversationId)).toContain(callChat);
});

test.each([
  ['enters it', {}, [expect.stringMatching(/Be quick$/)]],
  ['waits until the agent is idle when it is silent', { silent: true }, []],
])('a line that comes while a turn is being prepared %s', async (_, how, expected) => {
  const steered: string[] = [];
  const steer = async (_: string, text: string) => steered.push(text) > 0;
  const { services, chat, say, next, attempts, ben } = await testTurns({ engine: { steer } });
  const room = chat([ben]);
  const beginPrompt = services.prompts.inSections.bind(services.prompts);
  let isSaid = false;
  services.prompts.inSections = (request) => {
    if (!isSaid) say(room, 'Be quick', how);
    isSaid = true;
    return beginPrompt(request);
  };
  say(room, 'Hello');
  const turn = await next();
  expect([turn.text, steered]).toEqual([expect.stringMatching(/Hello$/), expected]);
  expect(services.turns.personSpoke(ben, turn.runId)).toBe(expected.length > 0);
  await turn.end('Hi <idle/>');
  expect(attempts).toHaveLength(1 - expected.length);
});

test('a running turn hears lines behind a picture, and of what is edited or deleted', async () => {
  const steered: string[] = [];
  const steer = async (_: string, text: string) => steered.push(text) > 0;
  const { services, chat, say, next, attempts, ben } = await testTurns({ engine: { steer } });
  const room = chat([ben]);
  const { id: first } = say(room, 'Book the train');
  const turn = await next();
  const { id: fileId } = await services.files.put(sample('picture.png'), 'a.png');
  say(room, 'Like this', { attachments: [{ fileId, name: 'a.png', mime: 'image/png', size: 3 }] });
  const { id: stop } = say(room, 'STOP');
  await settled();
  expect(steered.join('\n')).toMatch(/Like this\n.*a\.png.*media\.view shows it.*\n.*STOP/);
  services.chats.edit(first, 'Book the plane', 'human');
  await settled();
  expect(steered.at(-1)).toContain('it now reads: "Book the plane"');
  services.chats.removeMessage(stop, 'human');
  await settled();
  expect(steered.at(-1)).toContain('deleted their message');
  await turn.end('Stopped <idle/>');
  expect(attempts).toEqual([]);
});

test('an agent hears who changed a file that it was working on', async () => {
  const { chat, say, next, ben, ida } = await testTurns();
  const write = { path: 'plan.md', content: 'Mine' };
  const room = chat([ben]);
  say(room, 'Plan');
  const bens = await next();
  await bens.callTool('files.write', write, 'c1');
  say(chat([ida]), 'Plan');
  await (await next()).callTool('files.write', write, 'c1');
  await bens.end('Done');
  say(room, 'And?');
  const { system, text } = await next();
  expect(system.volatile + text).toContain('Ida also changed plan.md while I worked on it');
});
