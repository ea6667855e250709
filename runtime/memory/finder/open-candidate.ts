import { OstrelError } from '../../../common/errors.ts';
import { joined } from '../../../common/text/wording.ts';
import type { Services } from '../../services.ts';
import { maskText } from '../../tools/pipeline/masking.ts';
import type { FinderContext, KnowledgeCandidate } from './candidate.ts';
import { openNote } from './sources/notes.ts';
import { openPublicSkill } from './sources/public-skills.ts';
import { openSecretEntry } from './sources/secret-catalog.ts';
import { openProjectFile, openSkill } from './sources/skills-and-documents.ts';
import { splitPages } from './split-pages.ts';

export interface OpenRequest {
  id: string;
  /** The one that the agent saw. */
  version?: string;
  page?: number;
}

export interface OpenedPage {
  candidate: KnowledgeCandidate;
  text: string;
  page: number;
  pages: number;
  changed?: string;
}

/** What a source gives for an id. */
export interface WholeText {
  candidate: KnowledgeCandidate;
  text: string;
  /** Makes it a text with pages, and gives the line that stands above one. */
  above?(page: number): string | undefined;
  /** Is said in place of a comparison of versions. */
  changed?: string;
}

export async function openCandidate(
  services: Services,
  context: FinderContext,
  request: OpenRequest,
): Promise<OpenedPage> {
  const whole = await wholeText(services, context, request.id);
  if (!whole) {
    const hint = /\.\w{1,5}$/.test(request.id) ? 'files.read reads a file.' : 'Search again with knowledge.find.';
    throw new OstrelError('not_found', `This resource does not exist (any more). ${hint}`);
  }
  const { candidate, above } = whole;
  const { version = candidate.version } = request;
  const differs = version && version !== candidate.version;
  const changed =
    whole.changed ?? (differs ? `changed since I found it (version ${version} → ${candidate.version})` : undefined);
  // Masked whole: half a secret at the end of a page would not be known again.
  const text = maskText(services, whole.text);
  if (!above) return { candidate, text, page: 1, pages: 1, changed };
  const pages = splitPages(text);
  const page = Math.min(Math.max(1, request.page ?? 1), pages.length);
  const shown = pages[page - 1];
  return {
    candidate: { ...candidate, lines: shown?.lines },
    text: joined('\n\n', [above(page), shown?.text]),
    page,
    pages: pages.length,
    changed,
  };
}

async function wholeText(services: Services, context: FinderContext, id: string): Promise<WholeText | undefined> {
  const [, prefix, rest = ''] = /^(\w+):(.+)$/s.exec(id) ?? [];
  switch (prefix) {
    case 'skill':
      return openSkill(services, context, rest);
    case 'note':
    case 'ref':
      return openNote(services, context, rest);
    case 'cat':
      return openProjectFile(services, context, rest);
    case 'secret':
      return openSecretEntry(services, { runId: context.runId }, rest);
    case 'library':
      return openPublicSkill(services, context, rest);
    default:
      return undefined;
  }
}
