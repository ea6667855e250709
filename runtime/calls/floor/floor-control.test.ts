import { expect, test } from 'vitest';
import { PlayedCall } from '../hub/random-calls/play-call.test-support.ts';
import { agents } from '../hub/random-calls/random-script.test-support.ts';

test('while the call’s work is stopped, no bid sets another agent to work', () => {
  const { hub, call, turns } = new PlayedCall({ voice: 'realtime', floor: true });
  const [lead = '', other = ''] = agents;
  const bid = () => hub.floor.step(call, { type: 'bids', bids: [{ agentId: other, about: 'the date' }] });
  call.change({ stop: { at: 0, by: 'word', agents: [lead], doing: {} } });
  bid();
  expect([call.agent(other)?.role, call.state.floor?.queue, turns.size]).toEqual(['listening', [], 0]);
  call.change({ stop: undefined });
  bid();
  expect([call.agent(other)?.role, turns.has(other)]).toEqual(['in', true]);
});

test('whoever names the only agent that hears them gets the answer of its voice, and its work stays asleep', () => {
  const { hub, call, turns } = new PlayedCall({ voice: 'realtime', floor: false });
  const [lead = '', ...others] = agents;
  for (const agentId of others) hub.setRole(call, { agentId, role: 'out', by: 'person' });
  hub.heard(call, `${lead}, thanks!`, 'person-mic');
  expect([...turns.keys()]).toEqual([]);
  hub.setRole(call, { agentId: others[0] ?? '', role: 'listening', by: 'person' });
  hub.heard(call, `${lead}, thanks!`, 'person-mic');
  expect([...turns.keys()]).toEqual([lead]);
});
