import { offeredBlocks } from '../../../common/blocks/catalog/block-catalog.ts';
import type { CatalogEntry } from '../../../common/blocks/catalog/catalog-entry.ts';

interface RichAnswersOptions {
  /** Small local models are told of the simplest blocks only. */
  tier?: CatalogEntry['tier'];
  app?: boolean;
  /** The wire name of `ui.help`, when the agent has it. */
  helpTool?: string;
}

const preferredBlocks = ['table', 'chart', 'steps'];

/** The prompt only points to the rich forms; `ui.help` has the detail. */
export function richAnswersSection({
  tier = 'full',
  app = tier === 'full',
  helpTool,
}: RichAnswersOptions = {}): string {
  const diagram = tier === 'full' ? '```mermaid' : '```mermaid flowchart';
  const types = (kind: CatalogEntry['kind']): string[] => offeredBlocks(kind, tier).map(({ type }) => type);
  const preferred = preferredBlocks.filter((type) => types('display').includes(type)).join(', ');
  const line = helpTool
    ? `Markdown is my default; a ${diagram} or \`\`\`ui block (${preferred}, quick replies to the person …) where it is faster to grasp than text – ${helpTool} "blocks" lists every type with its fields${app ? ' and the ```app mini-tool' : ''}.`
    : `Markdown is my default; a block where it is faster to grasp than text: ${diagram} or \`\`\`ui JSON {"type":…} – display: ${types('display').join(', ')}; quick replies to the person (important:true puts one on their list): ${types('ask').join(', ')}${app ? '; rarely an ```app mini-tool' : ''}.`;
  return `## Rich answers\n${line}`;
}
