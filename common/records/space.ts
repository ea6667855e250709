import { eachField, numberOrUndefined, type Row, textOrUndefined } from '../columns.ts';
import { unturned } from '../text/unturned.ts';

export const spaceKinds = ['company', 'brand', 'private', 'custom'] as const;
export type SpaceKind = (typeof spaceKinds)[number];

/**
 * A branch of the company that agents, chats and tasks belong to, each by its own `spaceId`. An agent's reports may have another
 * one, or none, and still stand below it in the team's list.
 */
export interface Space {
  id: string;
  name: string;
  kind: SpaceKind;
  /** "#1a2b3c", or the name of a colour in `tokens.css`, such as "c3". Scripts set it; no page draws it yet. */
  color?: string;
  /** Lower comes first. */
  sort: number;
  createdAt: number;
  archivedAt?: number;
}

export function spaceKindOf(value: unknown): SpaceKind | undefined {
  return spaceKinds.find((kind) => kind === value);
}

export function spaceFromRow(row: Row): Space {
  return eachField({
    id: String(row.id),
    name: unturned(row.name),
    kind: spaceKindOf(row.kind) ?? 'custom',
    color: textOrUndefined(row.color),
    sort: Number(row.sort),
    createdAt: Number(row.created_at),
    archivedAt: numberOrUndefined(row.archived_at),
  });
}
