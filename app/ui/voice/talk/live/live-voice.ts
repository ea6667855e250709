import { errorText } from '../../../../../common/errors.ts';
import type { StartedCall } from '../../../../../common/methods/calls.ts';
import { listen } from '../../../controls/listen.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { playOnCallSpeaker } from '../../devices/call-speaker.ts';
import { type VoiceOutlet, voiceSound } from '../../speech-out/voice-outlet.ts';
import { keepScreenOn } from '../free/while-talking.ts';
import { type LivePhase, liveConversation, livePhase, personSpeaks, setMicrophoneMuted } from '../talk-state.ts';
import type { CallMicrophone } from './call-microphone.ts';
import { RelayedSession } from './relayed-session.ts';
import { StraightSession } from './straight-session.ts';

/** What a live voice needs of the window. */
export interface VoiceMeans {
  /** Open already: a call in which nobody speaks must not begin. */
  microphone: CallMicrophone;
  /** Made in a press, since browsers let no other play. */
  outlet: VoiceOutlet;
}

interface Session {
  /** Resolves when nothing of it needs the outlet any more. */
  close(): Promise<void> | void;
  /** Somebody else in the call speaks, whom the voice does not hear. */
  othersSpeak(on: boolean): void;
}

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
export function stopLiveVoice(): void {
  LiveVoice.current?.stop();
}

/** A voice that this window hears straight from its provider. */
export async function startStraightVoice(conversationId: string, start: VoiceStart): Promise<void> {
  await startVoice(conversationId, start, async (voice, call, ended) => {
    if (call.voice && call.voice.transport !== 'webrtc') throw new Error('The call runs on another voice.');
    const session = new StraightSession({ call, phase: voice.phase, ...voice.means, ended });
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
  open: (voice: LiveVoice, call: StartedCall, ended: (reason?: string) => void) => Promise<void>,
): Promise<void> {
  const voice = new LiveVoice(conversationId, means);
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

/** The window's one live voice, from the press on. A new one takes the place of the one before. */
export class LiveVoice {
  static current?: LiveVoice;
  session?: Session;
  /** Tells the runtime that this window leaves the call. */
  leave?: () => void;
  readonly #over = new AbortController();

  constructor(
    conversationId: string,
    readonly means: VoiceMeans,
  ) {
    LiveVoice.current?.stop();
    LiveVoice.current = this;
    liveConversation.value = conversationId;
    livePhase.value = 'connecting';
    voiceSound.value = means.outlet.forOthers.stream;
    setMicrophoneMuted(false);
    void keepScreenOn(this.#over.signal);
    this.#over.signal.addEventListener('abort', playOnCallSpeaker(means.outlet.context));
  }

  get isCurrent(): boolean {
    return LiveVoice.current === this;
  }

  readonly phase = (phase: LivePhase) => {
    if (this.isCurrent) livePhase.value = phase;
  };

  /** The runtime frees the seat of a device whose link stays away, unless it says that it is back. */
  keepSeat(conversationId: string, { callId, holder }: StartedCall): void {
    const back = async () => {
      const { calls } = await rpc.call('calls.live');
      // Taken over on another device meanwhile, it is none of this window's any more.
      const isOwn = calls.some((call) => call.callId === callId && call.holder === holder);
      if (isOwn && !this.#over.signal.aborted) await rpc.call('calls.start', { conversationId, callId });
    };
    this.#over.signal.addEventListener(
      'abort',
      rpc.onOpen(() => void back().catch(() => {})),
    );
  }

  /** The person ends it. */
  stop(): void {
    this.leave?.();
    if (this.isCurrent) setMicrophoneMuted(false);
    void this.close();
  }

  /** It has ended, or did not start. The window stays in the call, and whoever muted themselves stays muted. */
  async close(): Promise<void> {
    if (this.isCurrent) {
      LiveVoice.current = undefined;
      liveConversation.value = undefined;
      voiceSound.value = undefined;
      personSpeaks.value = false;
    }
    this.#over.abort();
    const { microphone, outlet } = this.means;
    microphone.close();
    await this.session?.close();
    outlet.close();
  }
}

// A closed page says goodbye, or a paid voice would run on until the runtime misses it.
listen(globalThis, 'pagehide', () => LiveVoice.current?.stop());
