import { onTestFinished } from 'vitest';
import type { CallSummary } from '../../../common/records/call.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import { CallEnds } from './call-ends.ts';
import { CallStops } from './call-stops.ts';
import { CallToAgents } from './call-to-agents.ts';
import { EndVerdicts } from './end-verdicts.ts';
import { heldCall } from './live-call.test-support.ts';
import { UnseenLines } from './unseen-lines.ts';

/** Ben and Ida are in a call of their chat; the test plays their turns and the model that judges the call's end. */
export async function workingCall() {
  const steered: string[] = [];
  const steer = async (_: string, text: string) => steered.push(text) > 0;
  const company = await testTurns({ engine: { steer } });
  const { services, chat, ben, ida } = company;
  const room = chat([ben, ida]);
  const held = heldCall(room, [
    { agentId: ben, name: 'Ben' },
    { agentId: ida, name: 'Ida' },
  ]);
  const { call, calls } = held;
  const timers = new ManualTimers(services.clock);
  const asked: string[] = [];
  const summaries: Partial<CallSummary>[] = [];
  const judge = { answer: 'Ben: no\nIda: no' };
  const verdicts = new EndVerdicts(services, {
    open: () => ({
      open() {},
      close() {},
      say: async ({ input }) => {
        asked.push(input);
        return { text: judge.answer, by: 'test', kept: false };
      },
    }),
    addToSummary: (_, summary) => void summaries.push(summary),
  });
  const unseen = new UnseenLines(services);
  const resume = (_: unknown, text: string) => void stops.resume(call, 'voice', text);
  const toAgents = new CallToAgents(services, { calls, timers, resume }, unseen);
  const ends = new CallEnds(services, { verdicts, takeTalker: () => undefined }, unseen);
  const digest = { line: (_: string, name: string) => `${name}: working` };
  const stops: CallStops = new CallStops(services, {
    calls,
    toAgents,
    timers,
    digest,
    rules: () => 'The usual rules.',
  });
  onTestFinished(() => unseen.stop());
  return {
    ...company,
    ...held,
    room,
    timers,
    toAgents,
    stops,
    steered,
    asked,
    summaries,
    judge,
    notes: (agentId: string) => services.wakes.list(agentId).map(({ note = '' }) => note),
    async hangUp() {
      held.end();
      const decided = stops.ended(call, true);
      toAgents.forget(call);
      ends.end(call, true, decided);
      await settled();
    },
  };
}
