import { blockCatalog, blockSpec, offeredBlocks } from '../../../common/blocks/catalog/block-catalog.ts';
import type { CatalogEntry } from '../../../common/blocks/catalog/catalog-entry.ts';
import { uiLimits } from '../../../common/blocks/limits.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { asLines } from '../../../common/text/wording.ts';
import { appGuide } from './app-guide.ts';
import { blockGuide } from './block-guide.ts';

export const maxTopicChars = 40;

export function richAnswerGuide(topic: string): string {
  const wanted = topic.trim().toLowerCase();
  if (wanted === 'blocks') return `${overview()}\n\n${topicsList()}`;
  if (wanted === 'app') return appGuide();
  if (wanted === 'mermaid') return mermaidGuide();
  const block = blockSpec(wanted);
  if (block) return blockGuide(block);
  const topics = ['blocks', 'app', 'mermaid', ...blockCatalog.map(({ type }) => type)];
  return `Unknown topic "${cutText(topic.trim(), maxTopicChars)}". Topics: ${topics.join(', ')}.`;
}

function overview(): string {
  const signatures = (kind: CatalogEntry['kind']) =>
    offeredBlocks(kind, 'full').map(({ signature }) => `- ${signature}`);
  return asLines([
    '## Rich answers',
    'Markdown is my default. I use a block only where it is faster to grasp than text, or faster to answer than typing; the point itself stands in a sentence before it, and I do not repeat in words what the block shows.',
    '- A flow, a sequence or a structure: a ```mermaid diagram.',
    '- Numbers, rows, progress or options side by side: a ```ui display block.',
    '- A question with few answers, or something only the person can give: a ```ui quick reply. Their answer reaches me as a reply to my message. A password or key I ask for only with a form field of kind "secret", which goes straight into the vault.',
    '- Something to try out or work with that no block covers: an ```app mini-tool, rarely.',
    `A ui block is one JSON object in a fence of its own, at most ${uiLimits.blocksPerMessage} in a message:`,
    '```ui',
    '{"type":"choice","question":"Which day?","options":["Tuesday","Friday"]}',
    '```',
    'Every block also takes "title", and "id": a later block with the same id replaces it in that chat. When a block cannot be read, my next turn is told why.',
    'Fields of the display blocks:',
    ...signatures('display'),
    'Fields of the quick replies:',
    ...signatures('ask'),
  ]);
}

function topicsList(): string {
  const lines = (kind: CatalogEntry['kind']) =>
    offeredBlocks(kind, 'full').map(({ type, doc }) => `- ${type} – ${doc}`);
  return asLines([
    '## Rich-answer topics',
    '- app – sandboxed ```app mini-tool: look, layout, the ot API, mini-app to-dos',
    '- mermaid – diagram kinds and limits',
    'Display blocks (```ui):',
    ...lines('display'),
    'Quick replies to the human (```ui; "important":true also puts one on their list):',
    ...lines('ask'),
  ]);
}

function mermaidGuide(): string {
  return asLines([
    '## mermaid',
    'Write ```mermaid with flowchart, sequenceDiagram, stateDiagram-v2, classDiagram, erDiagram, gantt, timeline, mindmap or pie.',
    'Keep labels ≤ 5 words, ≤ 25 nodes. No click handlers, HTML labels or custom styles; they are removed.',
    `Max ${uiLimits.mermaidChars} characters. If it does not render, the human sees the source.`,
  ]);
}
