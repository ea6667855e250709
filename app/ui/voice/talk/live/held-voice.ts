import type { StartedCall } from '../../../../../common/methods/calls.ts';
import { listen } from '../../../controls/listen.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { playOnCallSpeaker } from '../../devices/call-speaker.ts';
import { type VoiceOutlet, voiceSound } from '../../speech-out/voice-outlet.ts';
import { keepScreenOn } from '../free/while-talking.ts';
import { type LivePhase, liveConversation, livePhase, personSpeaks, setMicrophoneMuted } from '../talk-state.ts';
import type { CallMicrophone } from './call-microphone.ts';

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
  othersSpeak?(on: boolean): void;
}

/** The window's one live voice, from the press on. A new one takes the place of the one before. */
export class HeldVoice {
  static current?: HeldVoice;
  session?: Session;
  /** Tells the runtime that this window leaves the call. */
  leave?: () => void;
  readonly #over = new AbortController();

  constructor(
    conversationId: string,
    readonly means: VoiceMeans,
  ) {
    HeldVoice.current?.stop();
    HeldVoice.current = this;
    liveConversation.value = conversationId;
    livePhase.value = 'connecting';
    voiceSound.value = means.outlet.forOthers.stream;
    setMicrophoneMuted(false);
    void keepScreenOn(this.#over.signal);
    this.#over.signal.addEventListener('abort', playOnCallSpeaker(means.outlet.context));
  }

  get isCurrent(): boolean {
    return HeldVoice.current === this;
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
      HeldVoice.current = undefined;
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
listen(globalThis, 'pagehide', () => HeldVoice.current?.stop());
