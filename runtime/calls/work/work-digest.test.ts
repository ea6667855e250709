import { expect, test } from 'vitest';
import type { LiveActivity } from '../../../common/records/activity.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { agentActivityOf } from '../../turns/agent-activity.ts';
import { spokenCall } from '../talker/talker.test-support.ts';
import { talkerVoicePrompt } from '../words/talker/talker-prompt.ts';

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

test.each([
  ['its turn runs on another PC', { deviceId: 'office', step: 'Read the offer' }, 'working 0s · now: Read the offer'],
  [
    'a part of its work runs',
    { split: { groupId: 'g' }, deviceId: 'office', note: 'Page 2' },
    'working 0s · now: Page 2',
  ],
  ['a turn that is over has left a server running', { background: true, note: 'npm run dev' }, undefined],
])('voices and pages know whether an agent works when %s', async (_, more, doing) => {
  const { services, mara, chatId, callId, hear, asked } = await spokenCall();
  const turn = { agentId: mara, runId: 'r1', startedAt: services.clock.now(), ...more } as LiveActivity;
  agentActivityOf(services.bus).showElsewhere('office', [turn]);
  const { digest, hub } = services.calls.live;
  expect(digest.line(mara, 'Mara')).toBe(doing && `Mara: ${doing}`);
  expect(hub.need(callId).agent(mara)?.working).toBe(doing && true);
  expect(talkerVoicePrompt(services, mara, chatId)).toContain(doing ? 'My work right now: busy' : 'nothing is running');
  await hear('What do you do?');
  expect((await asked()).text).toContain(doing ?? 'Nobody of us is working on anything.');
  agentActivityOf(services.bus).showElsewhere('office', []);
  expect(digest.line(mara, 'Mara')).toBeUndefined();
});
