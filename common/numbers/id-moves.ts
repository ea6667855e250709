import { movedId } from './moved-id.ts';

type Changes = [from: number, to: number][];

/** The ids have changed with the numbers of users and devices in them. */
export interface IdMove {
  /** Empty for the state before the first move. */
  id: string;
  users: Changes;
  devices: Changes;
}

/** What ids became that were right after the move `after`. Nothing when `moves`, oldest first, don't reach back to it. */
export function movedSince(moves: readonly IdMove[], after: string): ((id: string) => string) | undefined {
  const known = moves.findIndex(({ id }) => id === after);
  if (known === -1) return undefined;
  const maps = moves
    .slice(known + 1)
    .map(({ users, devices }) => ({ users: new Map(users), devices: new Map(devices) }));
  return (id) => maps.reduce(movedId, id);
}
