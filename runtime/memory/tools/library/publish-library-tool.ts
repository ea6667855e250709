import { errorText, throwBadRequest } from '../../../../common/errors.ts';
import type { ReadOf } from '../../../../common/fields/fields.ts';
import { is } from '../../../../common/fields/is.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { joined } from '../../../../common/text/wording.ts';
import { readTextCapped } from '../../../../machine/files/read-text-capped.ts';
import { boundWords, type WordsBound } from '../../../models/helper-calls/bound-words.ts';
import { isAllowedLicense, type LibraryEntry } from '../../../prompts/library/library-entry.ts';
import { libraryBaseUrl } from '../../../prompts/library/library-get.ts';
import { shareToLibrary, whyNothingIsShared } from '../../../prompts/library/library-signals.ts';
import { filesBeside } from '../../../prompts/skills/files-beside.ts';
import { parseSkillFile, skillFileIn } from '../../../prompts/skills/skill-file.ts';
import { summarizeMarkdown } from '../../../prompts/skills/summarize-markdown.ts';
import type { Services } from '../../../services.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { filledText } from '../../../tools/tool-fields.ts';
import { inOwnTurn } from '../../../visibility/colleague-turn.ts';
import { strangersLine } from '../../finder/library/origin-line.ts';
import { whyClosed } from '../memory-tools.ts';
import { heldSecret, whyNotPublic } from './public-text-checks.ts';

const minSharedChars = 20;
const maxSharedChars = 60_000;

const fields = {
  kind: is.oneOf(['skill', 'note']).maybe(),
  name: is.text(64).schema({ minLength: 2 }).maybe(),
  skill: filledText(64).maybe().about('My skill by name.'),
  memory: filledText(512).maybe().about('A memory file path.'),
  text: is.text(maxSharedChars).schema({ minLength: minSharedChars }).maybe().about('Text, with name.'),
};

export const publishLibraryTool = defineTool({
  name: 'library.publish',
  description:
    'Shares one of my skills or notes with every Tamsel through the public library, free for everyone (CC0). I share what helps outside this company and holds nothing internal – no person, customer, path, account or secret; the app checks it again. It shows in the library within a day.',
  fields,
  category: 'publish',
  does: 'sends',
  shows: 'theirs',
  needs: { gate: 'publish', byOt: [] },
  refusedNow: (context, args) => whyNothingIsShared(context.services) ?? whyNameless(context, args),
  // A text wins over the other sources, so the person is not asked about a skill while a text leaves.
  describe: ({ text, skill, memory, name }, { services }) => ({
    summary: `Share ${(text ? name : (skill ?? memory ?? name)) ?? 'an entry'} in the public library`,
    resource: libraryBaseUrl(services.outside),
    reversible: false,
    external: true,
  }),
  async run(args, context) {
    const source = publishSource(args, context);
    const name = args.name ?? source.name ?? throwBadRequest("name: the entry's name in the library.");
    const bound = boundWords(context.services, context.agent.id);
    const id = await publishEntry(context.services, { kind: args.kind ?? source.kind, name, text: source.text, bound });
    const left = source.folder && filesBeside(source.folder);
    return joined(' ', [
      `Shared as ${id}; it shows in the library within a day.`,
      left && `Only its text was shared. What lies beside it stayed here: ${left}.`,
    ]);
  },
});

const whyNameless = inOwnTurn((context: ToolContext, args: ReadOf<typeof fields>) => {
  const { name } = publishSource(args, context);
  return args.name || name ? undefined : "name: the entry's name in the library.";
});

function publishSource(
  { text, skill, memory }: ReadOf<typeof fields>,
  context: ToolContext,
): { kind: LibraryEntry['kind']; text: string; name?: string; folder?: string } {
  const { services, agent } = context;
  if (text) return { kind: 'skill', text };
  if (skill) {
    const info = services.skills.visible(agent.id).get(skill);
    if (!info) throwBadRequest(`No skill "${skill}".`);
    const file = readTextCapped(skillFileIn(info.path), mebibyte);
    if (typeof file === 'string') throwBadRequest(`The skill "${skill}" could not be read.`);
    return { kind: 'skill', text: file.text, name: info.name, folder: info.path };
  }
  if (!memory) throwBadRequest('Name skill, memory or text.');
  const closed = whyClosed(context, memory);
  if (closed) throwBadRequest(closed);
  const note = services.knowledge.memoryRead(memory) ?? throwBadRequest(`No memory file ${memory}.`);
  const header = `name: ${JSON.stringify(note.title)}\ndescription: ${JSON.stringify(note.description || note.title)}`;
  return { kind: 'note', text: `---\n${header}\n---\n\n${note.text}\n`, name: note.title };
}

interface Publishing {
  kind: LibraryEntry['kind'];
  name: string;
  /** With its front matter. */
  text: string;
  /** Where the agent's words may go before they are public. */
  bound: WordsBound;
}

/** Gives the id that the entry will have. Nothing is sent unless every check has passed. */
async function publishEntry(services: Services, { kind, name: given, text, bound }: Publishing): Promise<string> {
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
