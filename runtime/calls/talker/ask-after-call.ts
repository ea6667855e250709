import { secondMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { callAgentsOf } from '../words/voice-agent.ts';
import type { TalkerCall } from './talker-call.ts';

const deadlineMs = 30 * secondMs;

/** Which agents the call gave something to do: the model that spoke knows it. */
export async function askAfterCall(services: Services, { needs, speaker, model }: TalkerCall): Promise<void> {
  const { chatId, callId } = needs;
  const { verdicts, ends } = services.calls.live;
  const said = ends.said(callId);
  const agents = callAgentsOf(services, chatId).map(({ id, name }) => ({ id, name }));
  if (!said || agents.length === 0) return;
  const ended = {
    ...{ chatId, callId, agents, wokenBy: ends.wokenBy(callId) },
    fallback: speaker.team?.inCall.map(({ id }) => id) ?? [speaker.agentId],
    keep: (agentId: string) => ends.block(callId, agentId),
    skip: (agentId: string) => ends.decided(callId, agentId),
  };
  await verdicts.apply(ended, async (question) => {
    return (await model.say({ input: `${question}\n\n${said}`, deadlineMs })).text;
  });
}
