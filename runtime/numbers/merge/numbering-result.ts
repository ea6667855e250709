export type Moves<T> = [from: T, to: T][];

/** What changed on this PC; the sync engine rewrites its units and what it has seen by it. */
export interface NumberingResult {
  users: Moves<number>;
  devices: Moves<number>;
  /** Rows added. */
  added: { users: number; devices: number };
  /** Cells rewritten. */
  restamped: number;
  ids: Moves<string>;
}
