/** A numbered device of the company that takes part in sync. */
export interface SyncPeer {
  /** The id of its row in `devices`. */
  id: string;
  device: number;
  user: number;
}
