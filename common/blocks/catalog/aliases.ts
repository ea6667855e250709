import { spelled } from '../../text/usual-words.ts';
import type { BlockType } from '../block.ts';
import { blockSpec } from './block-catalog.ts';

/** What the words for a diagram resolve to: it is no block, diagrams are Mermaid fences. */
export const diagramHint = 'diagram';
const diagramWords = ['flow', 'flowchart', 'diagram'];

export const yesNoWords: readonly string[] = ['approval', 'consent', 'yes_no', 'yesno'];
export const yesNoOptions: readonly string[] = ['Yes', 'No'];

export const blockTypeAliases = wordTable<BlockType>([
  ['timer', 'reminder countdown alarm'],
  ['record', 'recorder audio_recorder teleprompter video recording'],
  ['choice', `${yesNoWords.join(' ')} question buttons select poll`],
  ['upload', 'filedrop file_upload'],
  ['stats', 'kpi metrics'],
  ['callout', 'alert note warning'],
  ['checklist', 'todo_list todos'],
  ['steps', 'plan process'],
  ['cards', 'gallery links'],
  ['media', 'image audio'],
  ['progress', 'status'],
]);

export function resolveBlockType(written: string): BlockType | typeof diagramHint | undefined {
  const word = spelled(written);
  if (diagramWords.includes(word)) return diagramHint;
  return blockSpec(word)?.type ?? blockTypeAliases.get(word) ?? blockSpec(word.replace(/s$/, ''))?.type;
}

/** Word to meaning. A map, because an object would also answer to "constructor". */
export function wordTable<Meaning>(rows: [Meaning, words: string][]): ReadonlyMap<string, Meaning> {
  return new Map(rows.flatMap(([meaning, words]) => words.split(' ').map((word) => [word, meaning] as const)));
}
