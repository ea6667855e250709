import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { brief, firstChars } from '../../../common/text/cut-text.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { nobodysWords } from '../../visibility/whose-words.ts';
import { type LiveCall, mainVoice } from '../hub/live-call.ts';
import { whyNotInCall } from '../log/call-chat.ts';
import { callOpenToTurn, onlyCall } from './call-fields.ts';

const mostChars = 600;

export const sayTool = defineTool({
  name: 'call.say',
  description:
    "Gives the live call's voice something from anywhere: say (it says it in its words), know (a quiet fact for it) or correct (it corrects what it said wrongly). For work outside the call's chat; a post in the call's chat is the same as say once I am in the call.",
  fields: {
    text: is.lines(mostChars).about('What the voice should say, know or correct – plain words, ≤ 600 characters.'),
    how: is
      .oneOf(['say', 'know', 'correct'])
      .maybe()
      .about(
        'say (default): it says it in its words; know: a quiet fact for it, not spoken; correct: replaces what it said wrongly.',
      ),
    callId: is.text(64).maybe().about('The call; default the live call I am in.'),
  },
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  reaches({ callId }, context) {
    const call = callMeant(context, callId);
    return { chats: call ? [call.state.conversationId] : [] };
  },
  describe: ({ text }) => reversibleEffect(`Gives the call's voice: ${brief(text, 80)}`),
  run({ text: given, how = 'say', callId }, context) {
    const { services, agent } = context;
    const { hub } = services.calls.live;
    const text = firstChars(services.secrets.redact(given).trim(), mostChars);
    if (!text) throwBadRequest('text is empty.');
    const call = callMeant(context, callId);
    if (!call) throwBadRequest(callId ? `No live call ${callId} on this PC.` : 'I am in no live call on this PC.');
    callOpenToTurn(context, call);
    const { conversationId } = call.state;
    const purpose = 'listening';
    const reason = hub.ofAgent(agent.id).includes(call)
      ? undefined
      : whyNotInCall(services, conversationId, agent.id, { by: `agent:${agent.id}`, purpose });
    if (reason) throwBadRequest(`I cannot speak into this call: ${reason}. I write in the chat instead.`);

    const spoken = how === 'correct' ? `Correction: ${text}` : text;
    const voice = call.voices.get(agent.id) ?? call.voices.get(mainVoice);
    if (!voice) {
      const silent = how === 'know';
      services.chats.send({ conversationId, authorId: agent.id, body: spoken, silent, deliver: false });
    } else if (how === 'know') voice.inform(text);
    else call.speakingOrder.say(agent.id, spoken);
    const shown = how === 'know' ? `(for my voice to know) ${text}` : spoken;
    if (voice) call.addLine({ who: 'agent', whose: nobodysWords, agentId: agent.id, name: agent.name, text: shown });
    return { queued: true, voiceMode: call.state.voice?.mode ?? 'live' };
  },
});

function callMeant(context: ToolContext, callId: string | undefined): LiveCall | undefined {
  const { hub } = context.services.calls.live;
  return callId ? hub.get(callId) : onlyCall(context, hub.ofAgent(context.agent.id));
}
