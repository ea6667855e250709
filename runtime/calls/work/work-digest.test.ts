import { expect, test } from 'vitest';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { spokenCall } from '../talker/talker.test-support.ts';

test('a call shows what its agents work on, also on what they began before it', async () => {
  const { services, atWork, say, chat, chatId, hangUp, mara } = await spokenCall();
  const { digest, hub } = services.calls.live;
  await hangUp();
  say(chat([mara]), 'Write the offer');
  const work = await atWork(mara);
  await work.callTool('files.list', {}, 'c0');
  const { callId } = await callMethod(services, 'calls.start', { conversationId: chatId });
  expect(hub.get(callId)?.agent(mara)).toMatchObject({
    doing: 'Mara: working 0s · step 1 · last: List .',
    working: true,
  });

  await work.callTool('files.read', { path: 'a/offer.md' }, 'c1');
  work.onEvent({ type: 'tool_start', callId: 'c2', name: 'bash', args: {}, own: true, title: 'npm run build' });
  services.clock.advance(2 * minuteMs + 5 * secondMs);
  const doing = 'working 2m05s · step 3 · now: npm run build · last: Read a/offer.md · 1 tool error';
  expect([digest.line(mara, 'Mara'), digest.recent(mara)]).toEqual([`Mara: ${doing}`, ['List .', 'Read a/offer.md']]);
  await work.end('Done.');
  expect(digest.line(mara, 'Mara')).toBeUndefined();
  expect(hub.get(callId)?.agent(mara)).not.toHaveProperty('doing');
});
