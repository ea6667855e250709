import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';

type Queued = { text: string; taken?: () => void };

/** Ben writes a block while the person's next line, "Blue whale", waits unread: he is told that line instead. */
async function heldBlock() {
  const queued: Queued[] = [];
  const company = await testTurns({
    engine: {
      caps: { dynamicTools: true },
      steerConfirms: true,
      steer: async (_, text, taken) => queued.push({ text, taken }) > 0,
      recall(taken) {
        const at = queued.findIndex((each) => each.taken === taken);
        return at >= 0 && queued.splice(at, 1).length > 0;
      },
    },
  });
  const { chat, say, next, ben } = company;
  const room = chat([ben]);
  say(room, 'Which animal?');
  const turn = await next();
  const line = say(room, 'Blue whale');
  turn.onEvent({ type: 'text', delta: `<chat to="${room}">A horse</chat>` });
  await settled();
  const notices = () => queued.filter(({ text }) => text.startsWith('[chat delivery]'));
  expect(notices()).toEqual([expect.objectContaining({ text: expect.stringContaining('"Blue whale"') })]);
  const forget = () => company.services.chats.removeMessage(line.id, humanId);
  /** All that Ben reads in his next turn. */
  const later = async () => {
    await turn.end('<idle/>');
    company.attempts.length = 0;
    say(room, 'And now?');
    const { history, input } = await next();
    return JSON.stringify([history, input]);
  };
  return { ...company, turn, notices, forget, later };
}

test('a deleted line leaves the notice that quoted it to the agent', async () => {
  const { notices, forget, later } = await heldBlock();
  notices()[0]?.taken?.();
  forget();
  expect(await later()).not.toContain('Blue whale');
});

test('a notice that the model has yet to read is written anew without the deleted line', async () => {
  const { notices, forget } = await heldBlock();
  forget();
  await settled();
  expect(notices()).toEqual([expect.objectContaining({ text: expect.stringContaining('(deleted by now)') })]);
});

test('a deleted line leaves what the agent saw when it listed, restored and condensed its context', async () => {
  const { services, chat, say, next, attempts, ben } = await testTurns({ engine: { caps: { dynamicTools: true } } });
  const room = chat([ben]);
  const line = say(room, 'Blue whale, and what it eats in winter');
  await (await next()).end('Krill.');
  say(room, 'Thanks');
  await (await next()).end('Gladly.');
  say(room, 'Tidy up');
  const turn = await next();
  const { itemId = '' } = services.ledger.items(ben, 'main').find(({ title }) => title.startsWith('Blue')) ?? {};
  const calls = {
    'context.list': {},
    'context.restore': { ids: [itemId], from: 40 },
    'context.fold': { condense: [{ id: itemId, text: 'Blue whale' }] },
  };
  for (const [name, args] of Object.entries(calls)) {
    turn.onEvent({ type: 'tool_start', callId: name, name, args, own: false });
    expect(JSON.stringify([args, await turn.callTool(name, args, name)])).toMatch(/Blue whale|winter/);
    turn.onEvent({ type: 'tool_end', callId: name, ok: true, summary: '' });
  }
  await turn.end('Done.');
  services.chats.removeMessage(line.id, humanId);
  expect(attempts).toEqual([]);
  say(room, 'What was it?');
  const { history } = await next();
  expect(JSON.stringify(history)).toContain('Tidy up');
  expect(JSON.stringify(history)).not.toMatch(/Blue whale|winter/);
});
