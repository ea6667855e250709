// What every voice of a call can do, and what it tells. Sound is 16-bit PCM, mono, 24,000 samples a second.

import type { VoiceTransport } from '../../../common/records/call.ts';

export interface VoiceConfig {
  instructions: string;
  /** One that the provider does not know is as good as none. */
  voice?: string;
  /** For a voice that heeds one. */
  speed?: number;
  /** Words and names as they are written, with commas between them, for a provider that asks for them apart. */
  vocabulary?: string;
}

/**
 * Opens a voice, or fails with a sentence for the person. `offer`: the device's own, for voices that it hears straight from
 * the provider, whose answer it gets.
 */
export type VoiceEngine = (
  config: VoiceConfig,
  events: VoiceEvents,
  offer?: string,
  signal?: AbortSignal,
) => Promise<{ session: VoiceSession; answer?: string }>;

export interface VoiceSession {
  readonly transport: VoiceTransport;
  sendAudio?(pcm: Uint8Array): void;
  /** A line that the person typed meanwhile. */
  typed?(text: string): void;
  /**
   * It falls silent, after this much of its answer was heard. What it was told and has not begun to say it forgets: it
   * is told again.
   */
  interrupt(heardMs?: number): void;
  /** What it should know and not say. A later one under the same key takes the place of the earlier one. */
  inform(text: string, key?: string): void;
  /** What it says now, in its own words. */
  tell(text: string): void;
  redirect(instructions: string): void;
  /** Listens, and speaks only when it is addressed. */
  setQuiet(quiet: boolean): void;
  /** Says nothing more, and waits at most this long for the person's last words. */
  drain?(ms: number): Promise<void> | undefined;
  /** A device begins to read a line out, or ends, after so many of its characters when somebody spoke over it. */
  reading?(messageId: string, on: boolean, heardChars?: number): void;
  /** An event of the provider that came over the device. */
  feed?(event: unknown): void;
  /** `reason`: for the device that speaks with it. */
  close(reason?: string): void;
}

export interface VoiceEvents {
  /** All of the sentence so far. */
  heardPartial(text: string): void;
  heard(text: string, messageId?: string): void;
  /** Both come from the sound, never from words: a cough has a start and an end, too. */
  speechStarted(): void;
  speechStopped(): void;
  /**
   * The answer as it is heard, not as it is made: it starts with its first sound, shows a sign of life at least every
   * second and is done after its last one. One that follows without a pause starts in place of that.
   */
  answerStarted(facts?: AnswerFacts): void;
  answerDelta(saying?: Saying): void;
  answerDone(): void;
  said(text: string, facts: SaidFacts): void;
  /** It needs its agent's own work. Gives why that does not begin now, for the person. */
  delegated(text: string, when: 'now' | 'next'): string | undefined;
  toolCall(name: string, args: unknown): Promise<string>;
  usage(usage: { planStatus: string }): void;
  /** The voice goes on. */
  error(message: string): void;
  /** Without a reason it ended as it should; else a sentence for the person. */
  closed(reason?: string): void;
}

export interface AnswerFacts {
  /** The agent for whom it speaks, when that is not its own. */
  by?: string;
  /** It answers the person, and what it was told meanwhile comes after; or it says what it was told. */
  isReply?: boolean;
}

/** What is known of an answer while it is spoken. */
export interface Saying {
  text: string;
  /** About so much of it has been heard. */
  heardChars: number;
}

export interface SaidFacts {
  /** So much of the text was heard before somebody spoke over it. */
  heardChars?: number;
  /** No device has read it out: it only stands in the chat. */
  unheard?: true;
  /** Nobody had asked or told it anything. */
  unasked?: boolean;
  by?: string;
}
