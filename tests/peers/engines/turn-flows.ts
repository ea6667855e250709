import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { SteadyDrafts } from '../../../app/ui/conversation/chat-view/message-list/steady-drafts.ts';
import { keyVariables } from '../../../common/models/providers.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { gate } from '../../../fakes/model-server/steps.ts';
import type { Peer } from './peer.ts';
import { killAll } from './processes-in.ts';
import { patiently, talkToPeer } from './talk-to-peer.ts';

/** What a turn does alike on every coding agent. */
export function turnFlows(peer: Peer): void {
  test('it is found, calls a tool, and keeps its conversation over a restart; each turn is booked once', async () => {
    const company = await talkToPeer(peer);
    const { model, say, runsAre, answered, account } = company;
    expect(await account()).toMatchObject({ state: 'ok' });

    const usage = { usage: { input: 1000, output: 10 } };
    model.reply(peer.callTool('chat.list', {}), ['One chat.', usage]);
    await say('The word is quince. Which chats are there?');
    await runsAre('done');
    await answered('One chat.');
    expect(model.requests.at(-1)?.results.at(-1)?.text).toContain(company.chatId);

    model.reply(['Second.', usage]);
    await say('Go on');
    await runsAre('done', 'done');

    const again = await company.restart();
    model.reply(['Third.', usage]);
    await again.say('And on');
    await again.runsAre('done', 'done', 'done');
    // Only the program's own conversation holds the call as a call: a new one would get a retelling.
    const last = model.requests.at(-1)!;
    expect(last.input.match(/The word is quince/g)).toHaveLength(1);
    expect(last.entries.filter(({ role }) => role === 'call')).toHaveLength(1);

    const [, second, third] = await again.runs();
    for (const run of [second, third]) expect(run).toMatchObject({ inputTokens: 1000, outputTokens: 10 });
    expect(third!.notionalUsd ?? 0).toBeCloseTo(second!.notionalUsd ?? 0, 6);
    expect((await again.answers()).map(({ body }) => body)).toEqual(['One chat.', 'Second.', 'Third.']);
    expect(again.runtime.problems()).toEqual([]);
  });

  test('what it says beside a note is part of its answer, and "let me look" is not', async () => {
    const { model, say, answers, runsAre } = await talkToPeer(peer);
    const note = { title: 'Lease', text: 'It lies in Contracts.', description: 'Where the lease lies.' };
    model.reply(
      ['Let me look.', peer.callTool('chat.list', {})].flat(),
      ['Three months.', peer.callTool('memory.write', note)].flat(),
      'I noted where it lies.',
    );
    await say('What is the notice period?');
    await runsAre('done');
    expect(await answers()).toMatchObject([{ body: 'Three months.\n\nI noted where it lies.' }]);
  });

  test('a line written while it works reaches the model', async () => {
    const { model, say, answered } = await talkToPeer(peer);
    const held = gate();
    model.reply([held, peer.callTool('chat.list', {})].flat());
    model.respond = ({ raw }) => (raw.includes('Make it blue') ? 'Blue it is.' : 'Done.');
    await say('Paint it');
    await model.nextRequest();
    await say('Make it blue');
    held.open();
    await answered('Blue it is.');
  });

  test('a finished answer stays, though a line written meanwhile needs a tool', async () => {
    const { model, say, lines, answers, answered, page } = await talkToPeer(peer);
    const held = gate();
    model.reply(['Three months.', held].flat(), peer.callTool('chat.list', {}), '555 0134.');
    await say('What is the notice period?');
    await expect.poll(answers, patiently).toMatchObject([{ body: 'Three months.' }]);
    await say('And her number?');
    await sleep(secondMs);
    held.open();
    await answered('555 0134.');
    await expect.poll(() => page.call('agents.activity'), patiently).toEqual([]);
    // As the page arranges them.
    const shown = new SteadyDrafts(() => {}).arrange(await lines());
    expect(shown.map(({ body, state }) => [body, state])).toEqual(
      ['What is the notice period?', 'Three months.', 'And her number?', '555 0134.'].map((body) => [body, 'final']),
    );
  });

  test('Stop ends the turn, no provider key reached the program, and nothing outlives the runtime', async () => {
    const keys = Object.fromEntries(keyVariables.map((name) => [name, 'sk-not-for-a-plan-0123456789']));
    const { model, say, page, chatId, runsAre, programs, runtime } = await talkToPeer(peer, keys);
    model.reply(['Thinking', { hang: true }]);
    await say('Think');
    const request = await model.nextRequest();
    expect(programs()).not.toEqual([]);
    expect(JSON.stringify([programs(), request.headers])).not.toContain('sk-not-for-a-plan');

    await page.call('messages.stop', { conversationId: chatId });
    await runsAre('interrupted');
    await request.closed;
    await say('Go on');
    await runsAre('interrupted', 'done');
    expect(model.requests.at(-1)?.input.match(/\] (Think|Go on)\b/g)).toEqual(['] Think', '] Go on']);
    await runtime.stop();
    await expect.poll(programs).toEqual([]);
  });

  test('a program that dies in mid-turn is tried again', async () => {
    const { model, say, programs, answered } = await talkToPeer(peer);
    model.reply({ hang: true }, 'Back again.');
    await say('Think');
    await model.nextRequest();
    killAll(programs());
    await answered('Back again.');
  });

  test.each([
    ['a limit', peer.limitReached, 'cooling'],
    ['a lost login', () => peer.loginLost, 'needs_login'],
  ])('%s marks the account', async (_, refusal, state) => {
    const { model, say, account, runtime } = await talkToPeer(peer);
    model.respond = () => {
      if (state === 'needs_login') peer.forgetLogin?.(join(runtime.data, '.home'));
      return refusal();
    };
    await say('Hello');
    await expect.poll(account, patiently).toMatchObject({ state });
  });
}
