import { called, cell, maybeNumber, maybeText, number, text } from './cells.ts';
import { type SharedColumn, single, whole } from './shared-column.ts';
import { type SpaceKind, spaceKindOf } from './space.ts';

const spaceKind = cell<SpaceKind>(
  (stored) => spaceKindOf(stored) ?? 'custom',
  (kind) => kind,
);

export const spaceColumns = {
  id: { kept: text, ...whole },
  name: { kept: called, ...single },
  kind: { kept: spaceKind, ...whole },
  /** "#1a2b3c", or the name of a colour in `tokens.css`, such as "c3". Scripts set it; no page draws it yet. */
  color: { kept: maybeText, ...single },
  /** Lower comes first. */
  sort: { kept: number, ...single },
  created_at: { kept: number, ...whole },
  archived_at: { kept: maybeNumber, ...single },
} as const satisfies Readonly<Record<string, SharedColumn>>;
