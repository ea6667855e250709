import { OstrelError } from '../../../../common/errors.ts';
import { parseFrontMatter } from '../../../../common/text/front-matter.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { asLines, joined } from '../../../../common/text/wording.ts';
import { fetchEntryNotes, fetchLibraryFile, verifiedSkillText } from '../../../prompts/library/entry-files.ts';
import type { LibraryEntry } from '../../../prompts/library/library-entry.ts';
import { scriptsNote } from '../../../prompts/library/library-entry.ts';
import { provenanceNote } from '../../../prompts/skills/provenance-note.ts';
import { nonDocuments } from '../../../prompts/skills/skill-paths.ts';
import { stripInvisible } from '../../../prompts/skills/strip-invisible.ts';
import type { Services } from '../../../services.ts';
import { ratingText, sourceText, strangersLine } from './origin-line.ts';

/** The whole text of an entry of the public library, or of one file beside it. */
export async function libraryEntryPage(
  services: Services,
  id: string,
  file?: string,
): Promise<{ entry: LibraryEntry; text: string }> {
  const entry = await requireLibraryEntry(services, id);
  const { author, license, repo } = entry;
  const source = strangersLine(joined(', ', [author, license])) || repo || entry.id;
  const parts = await (file ? fileParts(services, entry, file) : skillParts(services, entry));
  return { entry, text: joined('\n\n', [provenanceNote({ kind: 'library', source }), ...parts]) };
}

export async function requireLibraryEntry({ library }: Services, id: string): Promise<LibraryEntry> {
  const entry = await library.entry(id);
  if (!entry) throw new OstrelError('not_found', `No entry "${id}" in the public library.`);
  return entry;
}

async function fileParts(services: Services, entry: LibraryEntry, file: string): Promise<string[]> {
  const { id, name, files } = entry;
  if (!files.includes(file)) {
    throw new OstrelError(
      'not_found',
      `Entry ${id} has no file "${file}". Files beside it: ${files.join(', ') || 'none'}.`,
    );
  }
  const text = await fetchLibraryFile(services, entry, file);
  return [`# ${file} (beside ${strangersLine(name)}, ${id})`, stripInvisible(text).text];
}

async function skillParts(services: Services, entry: LibraryEntry): Promise<string[]> {
  const { id, kind, repo, commit, path, files, uses, updated } = entry;
  const [{ text, removed }, notes] = await Promise.all([
    verifiedSkillText(services, entry),
    fetchEntryNotes(services, entry),
  ]);
  const scripts = nonDocuments(files).length;
  const noteLines = notes.map(({ stars, day, note }) => `- ${joined(' ', [`★${stars}`, day])}: ${strangersLine(note)}`);
  return presentTexts([
    scripts > 0 && scriptsNote(scripts),
    `# ${strangersLine(entry.name)} (${joined(', ', [kind, ratingText(entry), `${uses} uses`, updated])})`,
    repo && `From ${sourceText(entry, services.library.store().repoCounts([repo]).get(repo))}.`,
    removed > 0 && 'Hidden characters were removed from it.',
    strangersLine(entry.description),
    parseFrontMatter(text).body,
    files.length > 0 && `Files beside it: ${files.join(', ')}`,
    notes.length > 0 && asLines(['What those who used it wrote:', ...noteLines]),
    joined(' ', [
      repo && `Source: ${joined('/', [services.outside.addresses.githubWeb, repo, 'tree', commit, path])}.`,
      `To keep it as my own: skills.save with from: "${id}" (documents come along; scripts only with scripts: true). After using it: library.rate.`,
    ]),
  ]);
}
