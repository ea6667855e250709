import { is } from '../../../common/fields/is.ts';
import { isPlainObject } from '../../../common/json.ts';
import { brief } from '../../../common/text/cut-text.ts';
import type { ToolSpec } from '../../engines/contract/engine-request.ts';
import { defineTool } from '../define-tool.ts';
import { whyToolUnavailable } from '../offer/availability.ts';
import { firstSentence } from '../offer/more-tools-text.ts';
import { toolSpec } from '../offer/tool-spec.ts';
import { reversibleEffect } from '../tool-effect.ts';
import { toolNameOf } from '../wire-names.ts';
import { rankTools } from './rank-tools.ts';

const defaultLimit = 4;
const maxMentioned = 8;
const minLongArgument = 300;

export const findTool = defineTool({
  name: 'tools.find',
  description: 'Finds my tools by plain words or by name, and shows their full arguments. tools.call runs them.',
  direct: ['always'],
  fields: {
    query: is.text(300).maybe().about('What I want to do, or a tool name; without it, all names.'),
    limit: is.integer(1, 10).maybe().about(`How many are shown whole; default ${defaultLimit}.`),
  },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: ({ query }) => reversibleEffect(query ? `Find tools: ${brief(query, 80)}` : 'List my tools'),
  run({ query = '', limit = defaultLimit }, { services, agent, mode }) {
    const mine = services.tools.specsFor(agent, mode);
    const named = services.tools.get(toolNameOf(services.tools, query));
    if (named && !mine.includes(named)) return whyToolUnavailable(services, named);
    const found = named ? [named] : rankTools(mine, query);
    if (found.length === 0) {
      const names = `My tools: ${mine.map(({ name }) => name).join(', ')}.`;
      return query.trim() ? `No tool fits "${brief(query, 80)}". ${names}` : names;
    }
    const others = found
      .slice(limit, limit + maxMentioned)
      .map((tool) => `${tool.name} – ${firstSentence(tool.description)}`);
    const text = [
      ...wholeTexts(found.slice(0, limit).map((tool) => toolSpec(services, tool))),
      ...(others.length > 0 ? [`Also: ${others.join(' · ')}`] : []),
    ].join('\n\n');
    return { content: [{ type: 'text', text }], structured: { tools: found.slice(0, limit).map(({ name }) => name) } };
  },
});

/** A long argument that several of them take, such as waitFor, is described once. */
function wholeTexts(specs: ToolSpec[]): string[] {
  const described = new Map<string, string>();
  return specs.map(({ name, description, inputSchema }) => {
    const brieflyAgain = (key: string, value: unknown) => {
      const text = JSON.stringify(value);
      if (!isPlainObject(value) || key === 'properties' || key === '' || text.length < minLongArgument) return value;
      const first = described.get(text) ?? name;
      described.set(text, first);
      return first === name ? value : { description: `As in ${first}.` };
    };
    return `${name} – ${description}\nArguments: ${JSON.stringify(inputSchema, brieflyAgain)}`;
  });
}
