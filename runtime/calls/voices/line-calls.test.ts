import { expect, test, vi } from 'vitest';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { voicedCompany } from './voiced-call.test-support.ts';

/** A call on the PC whose live voice stands. */
async function liveCall(door: 'plan' | 'key' = 'plan') {
  const company = await voicedCompany();
  await company.lineVoice(door);
  const pc = await company.dial('pc');
  const answer = await pc.offer();
  await company.lineStands();
  const { voices, live } = company.services.calls;
  const call = live.hub.need(pc.callId);
  return { ...company, pc, answer, voices, call, voice: () => voices.main(pc.callId) };
}

const words = (who: 'input' | 'output', delta: string) => ({ type: `session.${who}_transcript.delta`, delta });
const spoke = [{ type: 'turn.created', turn: { role: 'assistant' } }, words('output', 'Hello, it is Mara.')];
const said = { type: 'turn.done', turn: { role: 'assistant' } };

test('a device speaks straight with its voice, which is heard in the call and cut on the device', async () => {
  const { answer, pc, voices, call, controls, lines, service } = await liveCall();
  expect(answer).toEqual({ sdp: 'v=0\r\ns=answer to offer of pc\r\n', engine: 'codex-live' });
  voices.relayed(pc.callId, 'pc', [...spoke]);
  expect(call.agent(call.state.lead)).toMatchObject({ speaking: true });
  voices.relayed(pc.callId, 'pc', [{ type: 'tamsel.speech_started' }, words('input', 'Wait')]);
  service.tell(said);
  await vi.waitFor(() => expect(lines()).toContain('Hello, it is Mara.'));
  expect(controls).toEqual([]);
});
