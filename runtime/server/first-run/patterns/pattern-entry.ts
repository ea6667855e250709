import { dropUndefined } from '../../../../common/columns.ts';
import { isPlainObject } from '../../../../common/json.ts';
import type { PatternSummary } from './check-pattern.ts';

export interface PatternEntry {
  id: string;
  /** "builtin", "saved", or a word for where it was imported from. */
  source: string;
  summary: PatternSummary;
  provenance?: unknown;
  updatedAt: number;
  /** Kept only for the built-in ones. */
  text?: string;
}

export type PatternView = Omit<PatternEntry, 'summary' | 'text'> &
  Omit<PatternSummary, 'roles'> & { agentCount: number };

export function patternView({ id, source, summary, provenance, updatedAt }: PatternEntry): PatternView {
  const { roles, ...facts } = summary;
  return dropUndefined({ id, ...facts, source, provenance, agentCount: roles, updatedAt });
}

export function sourcePhrase({ source, provenance }: PatternView): string {
  if (source === 'builtin') return 'built into the app';
  if (source === 'saved') return 'saved here from the team';
  const ref = isPlainObject(provenance) && provenance.ref;
  return ref && typeof ref === 'string' ? `imported from ${ref}` : 'imported';
}
