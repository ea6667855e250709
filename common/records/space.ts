import type { RecordOf } from './record-of.ts';
import type { spaceColumns } from './space-columns.ts';

export const spaceKinds = ['company', 'brand', 'private', 'custom'] as const;
export type SpaceKind = (typeof spaceKinds)[number];

/**
 * A branch of the company that agents, chats and tasks belong to, each by its own `spaceId`. An agent's reports may have another
 * one, or none, and still stand below it in the team's list.
 */
export interface Space extends RecordOf<typeof spaceColumns> {}

export function spaceKindOf(value: unknown): SpaceKind | undefined {
  return spaceKinds.find((kind) => kind === value);
}
