import { mainVoice } from '../hub/live-call.ts';
import type { HeldVoice } from './held-voice.ts';

/** The voices of the calls that this PC holds: each call's main one, and those that agents have of their own beside it. */
export class HeldVoices {
  /** By call, then by the agent whose own voice it is. */
  readonly #held = new Map<string, Map<string, HeldVoice>>();

  get(callId: string, key = mainVoice): HeldVoice | undefined {
    return this.#held.get(callId)?.get(key);
  }

  /** Those that agents have of their own. */
  own(callId: string): HeldVoice[] {
    return [...(this.#held.get(callId)?.values() ?? [])].filter(({ plan }) => plan.key !== mainVoice);
  }

  all(): HeldVoice[] {
    return [...this.#held.values()].flatMap((voices) => [...voices.values()]);
  }

  /** The call has no voice any more. */
  close(callId: string, reason?: string): void {
    for (const own of this.own(callId)) own.close(reason);
    this.get(callId)?.close(reason);
  }

  add(voice: HeldVoice): void {
    const { callId, key } = voice.plan;
    this.#held.set(callId, (this.#held.get(callId) ?? new Map()).set(key, voice));
  }

  /** Says whether the call had it. */
  remove(voice: HeldVoice): boolean {
    const { callId, key } = voice.plan;
    const voices = this.#held.get(callId);
    if (voices?.get(key) !== voice) return false;
    voices.delete(key);
    if (voices.size === 0) this.#held.delete(callId);
    return true;
  }
}
