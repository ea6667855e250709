import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { danasCompany } from '../../tests/support/test-company.ts';
import type { StandIns } from '../../tests/support/test-services.ts';
import { folderFor, isHomePath, noteId } from '../storage/memory-paths.ts';
import type { MemoryWrite } from './knowledge/note-store.ts';
import type { KnowledgeQuery } from './search/knowledge-query.ts';
import { storedSource } from './words/said-by.ts';

export async function rememberingCompany(standIns?: StandIns) {
  const company = await danasCompany(standIns);
  const { knowledge, clock } = company.services;
  const fileOf = (path: string) => join(knowledge.memoryRoot, path);
  return {
    ...company,
    knowledge,
    fileOf,
    /** A note that is a second newer than the last; gives its id. */
    note(title: string, text: string, more: Partial<Omit<MemoryWrite, 'folder'>> & { folder?: string } = {}): string {
      clock.advance(1000);
      const { folder: given, ...fields } = more;
      const folder = given === undefined ? undefined : folderFor(given, isHomePath(given));
      const note = { title, text, source: storedSource('user'), validTo: 'unless past', ...fields, folder } as const;
      return noteId(knowledge.memoryWrite(note).path);
    },
    byHand(path: string, text: string | Buffer): void {
      mkdirSync(dirname(fileOf(path)), { recursive: true });
      writeFileSync(fileOf(path), text);
    },
    found: async (text: string, query: Partial<KnowledgeQuery> = {}) =>
      (await knowledge.search({ text, ...query })).map(({ item }) => item.title),
  };
}
