import { errorText } from '../../../../../common/errors.ts';
import type { StartedCall } from '../../../../../common/methods/calls.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { HeldVoice, type VoiceMeans } from './held-voice.ts';
import { LiveSession } from './live-session.ts';
import { RelayedSession } from './relayed-session.ts';

interface VoiceStart extends VoiceMeans {
  callId?: string;
  /** The voice ended by itself. The call may go on. */
  ended(callId: string, reason?: string): void;
}

/** The call stands, but its live voice does not. */
export class LiveFailed extends Error {
  override readonly name = 'LiveFailed';

  constructor(
    message: string,
    readonly callId: string,
    /** Another device has the call's sound: nothing is wrong. */
    readonly joined = false,
  ) {
    super(message);
  }
}

/** Ends this window's live voice, and its part in the call. */
export function stopVoiceSession(): void {
  HeldVoice.current?.stop();
}

/** A voice that this window hears straight from its provider. */
export async function startLiveVoice(conversationId: string, start: VoiceStart): Promise<void> {
  await startVoice(conversationId, start, async (voice, call, ended) => {
    if (call.voice && call.voice.transport !== 'webrtc') throw new Error('The call runs on another voice.');
    const session = new LiveSession({ call, phase: voice.phase, ...voice.means, ended });
    voice.session = session;
    await session.start();
  });
}

/** A voice whose sound goes through the runtime. */
export async function startRelayedVoice(conversationId: string, start: VoiceStart): Promise<void> {
  await startVoice(conversationId, start, async (voice, { callId }, ended) => {
    const { sessionId } = await rpc.call('calls.realtimeOpen', { conversationId, callId });
    voice.leave = () => void rpc.call('calls.realtimeClose', { sessionId }).catch(() => {});
    if (!voice.isCurrent) return voice.leave();
    voice.session = new RelayedSession({ sessionId, phase: voice.phase, ...voice.means, ended });
  });
}

/** The call stands before its voice, and goes on when that fails: as `LiveFailed`, with the call that the next one gets. */
async function startVoice(
  conversationId: string,
  { ended, callId: given, ...means }: VoiceStart,
  open: (voice: HeldVoice, call: StartedCall, ended: (reason?: string) => void) => Promise<void>,
): Promise<void> {
  const voice = new HeldVoice(conversationId, means);
  let callId = given;
  let joined = false;
  try {
    const call = await rpc.call('calls.start', { conversationId, ...(callId && { callId }) });
    callId = call.callId;
    voice.leave = () => void rpc.call('calls.end', { callId: call.callId }).catch(() => {});
    if (!voice.isCurrent) return voice.leave();
    voice.keepSeat(conversationId, call);
    joined = call.joined === true;
    if (joined) throw new Error('This device is in the call beside another one.');
    await open(voice, call, (reason) => {
      void voice.close();
      ended(call.callId, reason);
    });
  } catch (error) {
    if (!voice.isCurrent) return;
    void voice.close();
    throw callId ? new LiveFailed(errorText(error) || 'The live voice did not connect.', callId, joined) : error;
  }
}
