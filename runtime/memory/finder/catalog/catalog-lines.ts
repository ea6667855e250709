import { brief } from '../../../../common/text/cut-text.ts';
import { provenanceNote } from '../../../prompts/skills/provenance-note.ts';
import type { KnowledgeEntry } from './knowledge-entry.ts';
import type { CatalogHit } from './search-catalog.ts';

export const homeProjectNote = provenanceNote({ kind: 'project', folder: 'my home project' });

export function catalogOpenHint({ kind, title, path }: KnowledgeEntry): string {
  return kind === 'skill' ? `knowledge.open ${title}` : `files.read ${path}`;
}

/** For the companion, which opens skills alone. */
export function catalogLine({ entry }: CatalogHit): string {
  const label = !entry.skill ? 'home project' : entry.skill.source === 'builtin' ? 'built in' : 'skill';
  return `- ${entry.title} (${label}) – ${brief(entry.description, 240)} · ${entry.kind === 'skill' ? '' : 'for the main AI to open: '}${catalogOpenHint(entry)}`;
}

/** Stands before the lines. */
export function catalogProvenance(hits: readonly CatalogHit[]): string[] {
  return hits.some(({ entry }) => entry.kind === 'project') ? [homeProjectNote] : [];
}
