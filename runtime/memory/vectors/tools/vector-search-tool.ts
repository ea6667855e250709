import { throwBadRequest } from '../../../../common/errors.ts';
import { is } from '../../../../common/fields/is.ts';
import { brief, cutText } from '../../../../common/text/cut-text.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { hitLimit } from '../files/vector-index.ts';
import { resolvePlace } from './resolve-place.ts';
import type { VectorHit } from './vector-search.ts';
import { isMemoryPlace, vectorSearch } from './vector-search.ts';

export const vectorSearchTool = defineTool({
  name: 'vector.search',
  description:
    'Finds texts by what they mean and the words they hold: in memory ("memory", "memory/<folder>"), the "catalog" of my skills and home project, and the files or folders added with vector.embed. A query in the words a matching text would use finds it best; an exact string anywhere is files.search.',
  fields: {
    query: is.text(2000),
    in: is.list(is.text(1024), 20).schema({ minItems: 1 }).about('Places.'),
    limit: is.integer(1, 50).maybe(),
    hops: is
      .integer(0, 2)
      .maybe()
      .about("1–2: the best hits' own texts search on, so what lies close to them comes too."),
  },
  category: 'read',
  does: 'reads',
  shows: 'company',
  needs: {},
  refusedToGuests: 'vector.search runs only for agents of this PC.',
  describe: ({ query, in: places }) =>
    reversibleEffect(`Search by meaning for "${cutText(query, 80)}" in ${cutText(places.join(', '), 80)}`, places[0]),
  async run({ query, in: given, limit, hops }, context) {
    const { services, agent, runId } = context;
    const reader = { agentId: agent.id, runId };
    if (!query.trim()) throwBadRequest('Say what to search for.');
    const places = given.map((place) => resolvePlace(context, place));
    const { hits, note } = await vectorSearch(services, reader, { query: query.trim(), in: places, k: limit, hops });
    const memoryLine = hits.some(({ path }) => isMemoryPlace(path)) && `memory/ is ${services.knowledge.memoryRoot}`;
    const more = hits.length === hitLimit(limit) && ' These are the best; a higher limit or other words find more.';
    return [note, `${hits.length} hits.${more || ''}`, ...hits.map(hitLine), memoryLine].filter(Boolean).join('\n');
  },
});

function hitLine({ score, path, chunk, lines, via, snippet }: VectorHit): string {
  const within = lines ? `:${lines.join('-')}` : chunk > 0 ? ` #${chunk}` : '';
  return `${score.toFixed(2)} ${path}${within}${via ? ` (via ${via})` : ''}\n  ${brief(snippet, 240)}`;
}
