import { attempt } from '../../../common/attempt.ts';
import type { RealtimeEvent } from '../../../common/methods/calls.ts';
import { coughMs } from '../../../common/sound/cough.ts';
import type { Services } from '../../services.ts';
import { SpeechEdges } from '../providers/speech-edges.ts';
import { audioPortKey } from '../voices/voice-hub.ts';
import { audioPortSeat, leaveCall, type OpenLeg, type PortProgram } from './port-leg.ts';

const pauseMs = 200;

/** To a voice whose sound flows over this runtime. */
export const relayedLeg: OpenLeg = async (services, { chatId, callId: given, signal }, program) => {
  const { sessions } = services.calls;
  const options = { ...(given !== undefined && { callId: given }), source: 'person' as const };
  const { sessionId, callId } = await sessions.open(chatId, audioPortSeat('person'), signal, options);
  follow(services, sessionId, program, signal).catch(() => program.closed('The realtime session ended.'));
  let cough: NodeJS.Timeout | undefined;
  const cut = () => attempt(() => sessions.interrupt(sessionId, audioPortKey));
  const began = () => {
    cough = setTimeout(cut, coughMs).unref();
  };
  const edges = new SpeechEdges(began, () => clearTimeout(cough), pauseMs);
  return {
    callId,
    send(pcm) {
      edges.push(pcm);
      // It may have ended a moment ago, which is told of in its own time.
      attempt(() => sessions.send(sessionId, audioPortKey, Buffer.from(pcm).toString('base64')));
    },
    close() {
      edges.close();
      clearTimeout(cough);
      attempt(() => sessions.close(sessionId, audioPortKey));
      leaveCall(services, callId);
    },
  };
};

async function follow(services: Services, sessionId: string, program: PortProgram, signal: AbortSignal): Promise<void> {
  const { sessions } = services.calls;
  for (let after = 0; !signal.aborted; ) {
    const { events, next, closed } = await sessions.pull(sessionId, audioPortKey, after, signal);
    for (const event of events) give(event, program);
    if (closed !== undefined) {
      program.closed(closed);
      return;
    }
    after = next;
  }
}

function give(event: RealtimeEvent, program: PortProgram): void {
  if (event.type === 'audio') program.sound(Buffer.from(event.data, 'base64'));
  else if (event.type === 'error') program.tell({ t: 'error', message: event.message });
  else {
    if (event.type === 'interrupted') program.cut();
    program.tell({ t: 'speaking', who: event.type === 'speaking' ? 'voice' : null });
  }
}
