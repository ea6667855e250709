/** What the thread that puts the log away is at. Both sides change it, each only from what it expects. */
export const logStates = { rests: 0, works: 1, closed: 2 };

export interface LogThreadStart {
  file: string;
  state: Int32Array;
}
