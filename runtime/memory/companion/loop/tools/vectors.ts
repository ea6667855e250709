import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { trimmed } from '../../../../../common/json.ts';
import { secondMs } from '../../../../../common/time/durations.ts';
import { besideTurns } from '../../../../models/home/home-notes.ts';
import type { Services } from '../../../../services.ts';
import { isMemoryPlace, vectorSearch } from '../../../vectors/tools/vector-search.ts';
import type { CompanionTool } from '../loop-context.ts';
import { positiveWhole, textsOf } from '../loop-context.ts';

// The index asks the gate for each file, in the name of the agent: the companion reads nothing that the agent may not.

export const loopVectorSearch: CompanionTool = {
  name: 'vector.search',
  args: '{query, in: [places], k?, hops?}',
  line: 'Finds texts by what they mean and the words they hold: in "memory" or "memory/<folder>", in the "catalog", or in what vector.embed added. Names and things find a text best, a question blurs it. With hops 1–2 the best hits’ own texts search on. Its hits are numbered h1, h2 and so on.',
  async run(args, { services, agent, hits }) {
    const search = { query: trimmed(args.query), in: placesOf(services, args.in) };
    if (!search.query || search.in.length === 0) return 'vector.search needs a query and at least one place in "in".';
    const found = await vectorSearch(services, besideTurns(agent.id), {
      ...search,
      k: positiveWhole(args.k),
      hops: positiveWhole(args.hops),
    });
    return (
      [...hits.add({ tool: 'vector.search', ...search }, found.hits), found.note ?? []].flat().join('\n') || 'No hits.'
    );
  },
};

export const loopVectorEmbed: CompanionTool = {
  name: 'vector.embed',
  args: '{paths: [files or folders]}',
  line: 'Adds files or folders to what vector.search finds: their words at once, their meaning once a model has embedded them (whole files; binaries, caches and secrets stay out).',
  async run(args, { services, agent }) {
    const paths = placesOf(services, args.paths);
    if (paths.length === 0) return 'vector.embed needs "paths".';
    return JSON.stringify(
      await services.vectors.embed(paths, { budgetMs: 20 * secondMs, reader: besideTurns(agent.id) }),
    );
  },
};

function placesOf({ paths }: Services, given: unknown): string[] {
  return textsOf(given).map((place) => {
    const path = resolve(paths.workspace, place);
    return !isMemoryPlace(place) && existsSync(path) ? path : place;
  });
}
