import type { CallPersonId } from '../../common/calls/call-ids.ts';
import type { StrangersSource } from '../visibility/whose-voice.ts';

/** Where the person sits in a call: this PC's window or a paired device. */
export interface CallSeat {
  key: string;
  name: string;
  /** Nobody answers a ring, or moves a call, from a seat that is no person's. */
  personId: CallPersonId | undefined;
  /** Whose sound a program brings to it, when that is not the person. */
  stranger?: StrangersSource;
}
