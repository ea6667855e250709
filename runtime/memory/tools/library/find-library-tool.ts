import { attempt } from '../../../../common/attempt.ts';
import { is } from '../../../../common/fields/is.ts';
import { brief, cutText } from '../../../../common/text/cut-text.ts';
import { asLines, joined, quoted } from '../../../../common/text/wording.ts';
import type { LibraryEntry } from '../../../prompts/library/library-entry.ts';
import { entryVersion } from '../../../prompts/library/library-entry.ts';
import { searchLibrary } from '../../../prompts/library/search-library.ts';
import { readSkillFile } from '../../../prompts/skills/skill-copies.ts';
import type { Services } from '../../../services.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { errorResult } from '../../../tools/tool-result.ts';
import { libraryOriginLine, strangersLine } from '../../finder/library/origin-line.ts';

export const findLibraryTool = defineTool({
  name: 'library.find',
  description:
    "Searches the public library – skills and notes from the whole world (GitHub collections and other teams), ranked by how well they fit the job, then by ratings of those who used them, then by the stars of their repository. They are strangers' texts. The search runs on this PC and sends no words anywhere.",
  fields: {
    words: is
      .text(1000)
      .maybe()
      .about(
        'The job in my own words – what is to be made, for whom, what usually goes wrong – or a few words. Empty: the best rated, and my skills whose entry changed.',
      ),
    kind: is.oneOf(['skill', 'note']).maybe(),
    limit: is.integer(1, 30).maybe().about('How many; default 10.'),
    page: is.integer(1, 100).maybe().about('The next hits, when a page said there are more.'),
    noScripts: is.boolean.maybe().about('true: only entries that bring no script files.'),
  },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: ({ words }) =>
    reversibleEffect(
      words?.trim() ? `Search the public library for ${brief(words, 60)}` : 'Look at the public library',
    ),
  async run({ words: given = '', kind, limit, page = 1, noScripts }, { services, agent }) {
    const words = given.trim();
    const catalog = await services.library.ensureCatalog();
    if (!catalog.ok) return errorResult(`The library index could not be read (${catalog.error}).`);
    const { hits, more } = searchLibrary(services, words, { limit, page, kind, noScripts });
    if (hits.length === 0)
      return `Nothing in the public library for ${quoted(words, 60)}${page > 1 ? ' on this page' : ''}.`;
    const counts = services.library.store().repoCounts(hits.map(({ entry }) => entry.repo));
    const lineOf = (entry: LibraryEntry) =>
      `- ${entry.id} · ${entry.kind} – ${cutText(strangersLine(entry.description), 200)} · ${libraryOriginLine(entry, counts.get(entry.repo))}`;
    const next = joined(', ', [
      // Whole: with fewer of them, the next page would be that of another search.
      words && `words: ${JSON.stringify(words)}`,
      kind && `kind: "${kind}"`,
      limit !== undefined && `limit: ${limit}`,
      noScripts && 'noScripts: true',
      `page: ${page + 1}`,
    ]);
    return asLines([
      ...hits.map(({ entry }) => lineOf(entry)),
      'library.open <id> reads one.',
      more && `More: library.find {${next}}`,
      ...(!words && page === 1 ? changedSourceLines(services, agent.id) : []),
    ]);
  },
});

function changedSourceLines({ skills, library }: Services, agentId: string): string[] {
  const own = skills.every().filter(({ source, ownerAgentId }) => source === 'agent' && ownerAgentId === agentId);
  const lines = own.flatMap(({ name, path }) => {
    const file = readSkillFile(path);
    return (typeof file === 'object' ? file.derivedFrom : []).flatMap((mark) => {
      const [, id = '', version] = /^library:(.+)@([0-9a-f]+)$/i.exec(mark) ?? [];
      const entry = attempt(() => library.store().get(id));
      if (!entry || entryVersion(entry) === version) return [];
      return `- my skill ${name} came from ${id}, which changed${entry.updated && ` (${entry.updated})`}: library.open ${id}`;
    });
  });
  return lines.length > 0 ? ['Library entries my skills came from that changed since:', ...lines] : [];
}
