export type Moves<T> = [from: T, to: T][];

/** The numbers that changed on this PC. The sync engine rewrites its units and version vectors from this. */
export interface NumberingResult {
  users: Moves<number>;
  /** Where stamps go, when that is elsewhere: what this PC's person made is that person's, not the owner's of the company. */
  owners?: Moves<number>;
  devices: Moves<number>;
  /** The rows that came with the lists: how many users, and the ids of the devices. */
  added: { users: number; devices: string[] };
  /** Entries that came as copies, or say something else now. */
  copied?: { users: number[]; devices: number[] };
  /** Cells rewritten. */
  restamped: number;
  ids: Moves<string>;
}
