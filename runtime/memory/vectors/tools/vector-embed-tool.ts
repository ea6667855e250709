import { is } from '../../../../common/fields/is.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import type { AddResult } from '../files/add-paths.ts';
import { resolvePlace } from './resolve-place.ts';

const maxShownSkips = 20;

export const vectorEmbedTool = defineTool({
  name: 'vector.embed',
  description:
    'Adds files or folders to what vector.search finds: their words at once, their meaning once an embedding model has embedded them. I add what my work keeps coming back to. Unchanged files are skipped; folders leave out binaries, dependencies, caches and secrets; a big folder takes more calls.',
  fields: { paths: is.list(is.text(1024), 50).schema({ minItems: 1 }) },
  category: 'read',
  does: 'reads',
  shows: 'inside',
  // The gate is asked about the paths as they will be read, not as they were written.
  needs: {
    more: ({ paths }, context) => paths.map((path) => ({ capability: 'read', path: resolvePlace(context, path) })),
    byOt: [],
  },
  refusedToGuests: 'vector.embed runs only for agents of this PC.',
  describe: ({ paths }) => reversibleEffect(`Add ${cutText(paths.join(', '), 120)} to the search`, paths[0]),
  run: async ({ paths }, context) =>
    embedResultText(await context.services.vectors.embed(paths.map((path) => resolvePlace(context, path)))),
});

function embedResultText({ embedded, reembedded, unchanged, skipped, remaining, waiting }: AddResult): string {
  return [
    `Added ${embedded}, read again ${reembedded}, already added ${unchanged}.`,
    skipped.length > 0 && 'Left out:',
    ...skipped.slice(0, maxShownSkips).map(({ path, reason }) => `- ${path}: ${cutText(reason, 120)}`),
    skipped.length > maxShownSkips && `… and ${skipped.length - maxShownSkips} more.`,
    remaining && `${remaining} files not finished: call vector.embed again with the same paths to go on.`,
    waiting && `${waiting} pieces get their meaning in the background; their words are found already.`,
  ]
    .filter(Boolean)
    .join('\n');
}
