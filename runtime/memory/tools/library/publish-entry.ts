import { errorText, throwBadRequest } from '../../../../common/errors.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import type { WordsBound } from '../../../models/helper-calls/bound-words.ts';
import type { LibraryEntry } from '../../../prompts/library/library-entry.ts';
import { isAllowedLicense } from '../../../prompts/library/library-entry.ts';
import { shareToLibrary } from '../../../prompts/library/library-signals.ts';
import { parseSkillFile } from '../../../prompts/skills/skill-file.ts';
import { summarizeMarkdown } from '../../../prompts/skills/summarize-markdown.ts';
import type { Services } from '../../../services.ts';
import { strangersLine } from '../../finder/library/origin-line.ts';
import { heldSecret, whyNotPublic } from './public-text-checks.ts';

export const minSharedChars = 20;
export const maxSharedChars = 60_000;

interface Publishing {
  kind: LibraryEntry['kind'];
  name: string;
  /** With its front matter. */
  text: string;
  /** Where the agent's words may go before they are public. */
  bound: WordsBound;
}

/** Gives the id that the entry will have. Nothing is sent unless every check has passed. */
export async function publishEntry(
  services: Services,
  { kind, name: given, text, bound }: Publishing,
): Promise<string> {
  if (services.settings.get().library?.publish === false) {
    throwBadRequest(
      'Sharing in the public library is off on this PC (settings.json library.publish), so what I wrote stays here.',
    );
  }
  const name =
    libraryEntryName(given) || throwBadRequest('The entry needs a name of lowercase words joined by hyphens.');
  const { body, derivedFrom, description: written } = parseSkillFile(text);
  const description = written || summarizeMarkdown(body);
  if (body.length > maxSharedChars)
    throwBadRequest(`The text is longer than ${maxSharedChars} characters; I share a shorter one.`);
  if (body.length < minSharedChars)
    throwBadRequest(`The text is shorter than ${minSharedChars} characters; there is nothing to share yet.`);
  const lookUp = (id: string) => services.library.entry(id).catch(() => undefined);
  for (const mark of derivedFrom) await requirePassable(mark, lookUp);
  // In its entry form, a secret in the name would not be known again.
  const problem = await whyNotPublic(
    services,
    [heldSecret(services, given) ? given : name, description, body].join('\n'),
    bound,
  );
  if (problem) notShared(problem);

  const share = { kind, name, description: cutText(description, 1000), body };
  const key = await shareToLibrary(services, share).catch((error) => notShared(errorText(error)));
  const namesake = await lookUp(name);
  return namesake && namesake.owner !== key ? `${name}--${key.slice(0, 8)}` : name;
}

function libraryEntryName(text: string): string {
  const plain = text.toLowerCase().replaceAll('ß', 'ss').normalize('NFKD').replace(/\p{M}/gu, '');
  return (plain.match(/[a-z0-9]+/g) ?? []).join('-').slice(0, 64).replace(/-$/, '');
}

/** What a skill was built on must allow passing it on. */
async function requirePassable(mark: string, lookUp: (id: string) => Promise<LibraryEntry | undefined>): Promise<void> {
  if (mark.startsWith('url:https://'))
    notShared('this skill was installed from a link and its licence is not verified. I keep it here.');
  const id = /^library:([^@]+)/.exec(mark)?.[1];
  if (!id) return;
  const { license } =
    (await lookUp(id)) ??
    notShared(
      `this is built on ${id}, which is no longer in my library catalogue, so I cannot check its licence. I keep it here.`,
    );
  if (isAllowedLicense(license)) return;
  notShared(
    `this is built on ${id}, whose author did not allow passing it on (licence: ${strangersLine(license) || 'none'}) – I can use it, not share it.`,
  );
}

function notShared(why: string): never {
  throwBadRequest(`Not shared: ${why}`);
}
