import { throwBadRequest } from '../../../../common/errors.ts';
import type { ReadOf } from '../../../../common/fields/fields.ts';
import { is } from '../../../../common/fields/is.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { readTextCapped } from '../../../../machine/files/read-text-capped.ts';
import { boundWords } from '../../../models/helper-calls/bound-words.ts';
import type { LibraryEntry } from '../../../prompts/library/library-entry.ts';
import { libraryBaseUrl } from '../../../prompts/library/library-get.ts';
import { skillFileIn } from '../../../prompts/skills/skill-file.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { filledText } from '../../../tools/tool-fields.ts';
import { inOwnTurn } from '../../../visibility/colleague-turn.ts';
import { whyClosed } from '../memory-tools.ts';
import { maxSharedChars, minSharedChars, publishEntry } from './publish-entry.ts';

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
  needs: { gate: 'publish' },
  refusedNow: inOwnTurn((context, args) => {
    const { name } = publishSource(args, context);
    return args.name || name ? undefined : "name: the entry's name in the library.";
  }),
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
    return `Shared as ${id}; it shows in the library within a day.`;
  },
});

function publishSource(
  { text, skill, memory }: ReadOf<typeof fields>,
  context: ToolContext,
): { kind: LibraryEntry['kind']; text: string; name?: string } {
  const { services, agent } = context;
  if (text) return { kind: 'skill', text };
  if (skill) {
    const info = services.skills.visible(agent.id).get(skill);
    if (!info) throwBadRequest(`No skill "${skill}".`);
    const file = readTextCapped(skillFileIn(info.path), mebibyte);
    if (typeof file === 'string') throwBadRequest(`The skill "${skill}" could not be read.`);
    return { kind: 'skill', text: file.text, name: info.name };
  }
  if (!memory) throwBadRequest('Name skill, memory or text.');
  const closed = whyClosed(context, memory);
  if (closed) throwBadRequest(closed);
  const note = services.knowledge.memoryRead(memory) ?? throwBadRequest(`No memory file ${memory}.`);
  const header = `name: ${JSON.stringify(note.title)}\ndescription: ${JSON.stringify(note.description || note.title)}`;
  return { kind: 'note', text: `---\n${header}\n---\n\n${note.text}\n`, name: note.title };
}
