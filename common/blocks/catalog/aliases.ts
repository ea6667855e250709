import { repeatPresets, todoRepeats } from '../../tasks/todo-repeat.ts';
import type { BlockType, FormFieldKind, StepStatus } from '../block.ts';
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

/** One table for every property that has allowed values. */
export const blockValueAliases = wordTable<string>([
  ['donut', 'pie doughnut'],
  ['bar', 'column columns bars histogram'],
  ['line', 'lines'],
  ['scatter', 'points point dots'],
  ['success', 'ok good'],
  ['danger', 'error critical'],
  ['warning', 'warn'],
  ['info', 'tip neutral'],
  ['running', 'in_progress working active'],
  ['done', 'complete completed finished'],
  ['video', 'webcam camera'],
  ['audio', 'voice mic microphone'],
  ['screen', 'desktop'],
  ['front', 'user selfie'],
  ['back', 'environment rear'],
  ...repeatPresets.map((preset): [string, string] => [preset, todoRepeats[preset].alias]),
]);

export const stepStatusAliases = wordTable<StepStatus>([
  ['done', 'done complete completed finished ok success'],
  ['active', 'active running in_progress doing current'],
  ['todo', 'todo pending open next waiting'],
  ['failed', 'failed error blocked'],
]);

export const fieldKindAliases = wordTable<FormFieldKind>([
  ['longtext', 'textarea multiline'],
  ['secret', 'password token apikey api_key'],
  ['toggle', 'checkbox boolean bool'],
  ['select', 'dropdown choice radio'],
  ['number', 'int integer'],
  ['date', 'datetime'],
  ['url', 'link'],
  ['email', 'mail'],
]);

export function resolveBlockType(written: string): BlockType | typeof diagramHint | undefined {
  const word = aliasWord(written);
  if (diagramWords.includes(word)) return diagramHint;
  return blockSpec(word)?.type ?? blockTypeAliases.get(word) ?? blockSpec(word.replace(/s$/, ''))?.type;
}

/** "In progress" as the tables spell it: "in_progress". */
export function aliasWord(written: string): string {
  return written
    .trim()
    .toLowerCase()
    .replace(/[\s-]+/g, '_');
}

/** Word to meaning. A map, because an object would also answer to "constructor". */
export function wordTable<Meaning>(rows: [Meaning, words: string][]): ReadonlyMap<string, Meaning> {
  return new Map(rows.flatMap(([meaning, words]) => words.split(' ').map((word) => [word, meaning] as const)));
}
