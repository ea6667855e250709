/** Where the person sits in a call: this PC's window or a paired device. */
export interface CallSeat {
  key: string;
  name: string;
  personId: string;
}
