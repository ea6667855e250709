import { brief } from '../../../common/text/cut-text.ts';
import type { EngineId } from '../../engines/contract/engine.ts';
import type { ToolSpec } from '../../engines/contract/engine-request.ts';
import { surfaceTools } from './availability.ts';
import { isAppTool } from './tool-spec.ts';

/** Seldom needed, and not worth a line in every prompt. */
const foundOnly = [
  'vector.search',
  'vector.embed',
  'library.find',
  'library.open',
  'library.publish',
  'library.rate',
  'patterns.find',
  'patterns.load',
  'decide',
  'telegram.connect',
  'media.segments',
  'media.describe',
  'spaces.list',
  'spaces.save',
  'browser.save_secret',
];

/** The prompt section that names the tools an agent is not shown whole. */
export function moreToolsText(
  specs: readonly ToolSpec[],
  directNames: readonly string[],
  engine: { id: EngineId; ownSearch?: boolean },
): string {
  if (!directNames.includes('tools.call')) return '';
  const indirect = specs.filter(({ name }) => !directNames.includes(name) && !surfaceTools.includes(name));
  const listed = indirect
    .filter(({ name }) => !foundOnly.includes(name) && !isAppTool(name))
    .filter(({ name }) => !(engine.ownSearch && name === 'web.search'))
    .sort((a, b) => (a.name < b.name ? -1 : 1));
  const byNamespace = new Map<string, string[]>();
  for (const { name, description } of listed) {
    const namespace = name.replace(/\..*/, '');
    byNamespace.set(namespace, [...(byNamespace.get(namespace) ?? []), `${name} – ${firstSentence(description)}`]);
  }
  const hasMedia = specs.some(({ name }) => name.startsWith('media.'));
  const prefix = engine.id === 'claude' ? 'mcp__ostrel__' : '';
  return [
    "## More tools (tools.find shows a tool's full arguments)",
    `My engine spells tool names with two underscores for a dot (tools.call is ${prefix}tools__call). I call the tools below through it, with their name and args.`,
    ...(indirect.some(({ name }) => foundOnly.includes(name))
      ? [`I can find other tools (e.g. ${hasMedia ? 'media annotations and ' : ''}team patterns) with tools.find.`]
      : []),
    ...[...byNamespace.values()].map((entries) => entries.join(' · ')),
  ].join('\n');
}

export function firstSentence(description: string): string {
  const plain = description.replace(/\s*\([^()]*\)/g, '');
  return brief(plain.replace(/(?<!\b(?:e\.g|i\.e))[.!?](\s.*)?$/s, ''), 100);
}
