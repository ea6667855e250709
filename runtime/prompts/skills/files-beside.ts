import { readdirSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import { mayLieBesideSkill } from './skill-paths.ts';

const maxNamed = 10;

/** What a skill's text may speak of and does not bring along, by name; empty when the text is all. */
export function filesBeside(folder: string): string {
  const names = (attempt(() => readdirSync(folder)) ?? []).filter(mayLieBesideSkill).sort();
  const more = names.length > maxNamed ? ` and ${names.length - maxNamed} more` : '';
  return names.slice(0, maxNamed).join(', ') + more;
}
