import { asLines } from '../../../../common/text/wording.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import type { SecretEntry } from './secret-entries.ts';

interface SearchDocument {
  title: string;
  description: string;
  body: string;
}

export function searchDocument(entry: SecretEntry): SearchDocument {
  const { id, label, description = '', tags = [], route, source, kind, fields = [] } = entry;
  const idWords = id.replace(/^(?:sec|sgr)_/, '').replace(/[-_.]+/g, ' ');
  const facts = [...tags, route, source, kind, ...fields.map(({ field }) => field)];
  return { title: `${label} ${idWords}`, description, body: asLines(facts.filter((fact) => fact?.trim())) };
}

export function documentVersion({ title, description, body }: SearchDocument): string {
  const json = JSON.stringify([title, description, body]);
  return sha256Hex(json).slice(0, 12);
}
