import type { Message } from '../../common/records/message.ts';

/** Where the person sits in a call: this PC's window or a paired device. */
export interface CallSeat {
  key: string;
  name: string;
  personId: string;
}

/** What the runtime needs of calls so far. They are not built yet. */
export interface CallService {
  /** The seat's call in the chat: its running one, or one it joins or opens. */
  start(chatId: string, seat: CallSeat, signal: AbortSignal, callId?: string): string;
  /** The call is held on another PC, which takes its live lines. */
  relays(chatId: string, callId: string): boolean;
}

/** The voice that answers in a call without a live voice engine. */
export interface TalkerVoice {
  serves(chatId: string, callId?: string): boolean;
  heard(line: Message): void;
  /** Something for it to know or, with `say`, to say now. False when it does not run for the call. */
  note(chatId: string, callId: string, text: string, options?: { key?: string; say?: boolean }): boolean;
  /** Stops the answer that it is giving. */
  cut(chatId: string, callId: string): void;
}
