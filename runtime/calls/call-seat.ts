import type { SpeechSource } from '../visibility/whose-voice.ts';

/** Where the person sits in a call: this PC's window or a paired device. */
export interface CallSeat {
  key: string;
  name: string;
  personId: string;
  /** Whose sound a program brings to it, when that is not the person. */
  stranger?: SpeechSource;
}
