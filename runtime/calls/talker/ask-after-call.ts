import { secondMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import type { TalkerCall } from './talker-call.ts';

const deadlineMs = 30 * secondMs;

/** Which agents the call gave something to do: the model that spoke knows it. */
export async function askAfterCall(services: Services, { needs, speaker, model }: TalkerCall): Promise<void> {
  const { chatId, callId } = needs;
  const { verdicts, ends } = services.calls.live;
  const known = ends.get(callId);
  if (!known?.said || known.agents.length === 0) return;
  const fallback = speaker.team?.inCall.map(({ id }) => id) ?? [speaker.agentId];
  const ended = { ...ends.asked(chatId, callId, known), fallback };
  await verdicts.apply(ended, async (question) => {
    return (await model.say({ input: `${question}\n\n${known.said}`, deadlineMs })).text;
  });
}
