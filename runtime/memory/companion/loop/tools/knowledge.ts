import { trimmed } from '../../../../../common/json.ts';
import { besideTurns } from '../../../../models/home/home-notes.ts';
import { namedSecretLines } from '../../../../org/agent-texts/secrets/secret-lines.ts';
import { skillText } from '../../../../prompts/skills/skill-registry.ts';
import { notePath } from '../../../../storage/memory-paths.ts';
import { catalogLine, catalogProvenance } from '../../../finder/catalog/catalog-lines.ts';
import { searchCatalog } from '../../../finder/catalog/search-catalog.ts';
import { noteReader } from '../../../finder/note-reader.ts';
import { noteFacts, wordsOfNote } from '../../../words/note-facts.ts';
import type { CompanionTool } from '../loop-context.ts';
import { textsOf } from '../loop-context.ts';
import { textWindow } from './text-window.ts';

const maxHits = 5;
/** In others' turns, there is no companion. */
const ownersTurn = { runId: undefined };

export const loopKnowledgeFind: CompanionTool = {
  name: 'knowledge.find',
  args: '{query, in?: [memory folders]}',
  line: "Finds what the main AI's knowledge.find finds. The words a matching text holds find it, a question blurs it. It gives memory files, numbered like hits, then catalog entries, then the secrets catalog's entries that the words name, with their handles and never a value.",
  async run(args, { services, agent, conversationId, hits }) {
    const [query, places] = [trimmed(args.query), textsOf(args.in)];
    if (!query) return 'knowledge.find needs a query.';
    const folders = places.length > 0 ? places : [''];
    const accepts = noteReader(services, besideTurns(agent.id));
    const [notes, entries] = await Promise.all([
      services.knowledge.search({ text: query, folders, conversationId, limit: maxHits, accepts }),
      searchCatalog(services, agent, query, maxHits),
    ]);
    const factsOf = noteFacts(services, ownersTurn);
    const noteHits = notes.map(({ item, score }) => ({
      path: `memory/${notePath(item.id)}`,
      chunk: 0,
      snippet: wordsOfNote(item, factsOf(item)),
      score,
    }));
    const lines = [
      ...hits.add({ tool: 'knowledge.find', query, in: places }, noteHits),
      ...catalogProvenance(entries),
      ...entries.map(catalogLine),
      ...(places.length > 0 ? [] : namedSecretLines(services, ownersTurn, query)),
    ];
    return lines.join('\n') || 'Nothing in memory or the catalogs fits.';
  },
};

export const loopKnowledgeOpen: CompanionTool = {
  name: 'knowledge.open',
  args: '{name, from?}',
  line: "One of the agent's skills by name, 3,600 characters at a time from the character given.",
  run(args, { services, agent }) {
    const name = trimmed(args.name);
    if (!name) return 'knowledge.open needs a name.';
    const skill = services.skills.get(name, agent.id);
    if (!skill) return `No skill ${name}.`;
    return textWindow(services, skillText(skill), args.from);
  },
};
