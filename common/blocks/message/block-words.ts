import { pathBaseName } from '../../paths/pc-path.ts';
import { presentTexts } from '../../text/present-texts.ts';
import type { BlockOf, BlockType, ChoiceOption, StepStatus, UiBlock } from '../block.ts';
import { isAskBlock } from '../catalog/block-catalog.ts';
import { amountText } from '../values/amounts.ts';
import { cellText, firstText } from '../values/loose-values.ts';
import { type MessagePart, splitMessageParts } from './split-message-parts.ts';

export const stepStatusWords: Record<StepStatus, string> = {
  done: 'done',
  active: 'in progress',
  todo: 'to do',
  failed: 'failed',
};

type Phrases = (string | false | undefined)[];

/** What each kind of block says where nobody sees it drawn, phrase by phrase. */
const phrasesOf: { [Type in BlockType]: (block: BlockOf<Type>) => Phrases } = {
  callout: ({ text }) => [text],
  steps: ({ items }) =>
    items.flatMap(({ title, text, status = 'todo' }) => [`${title} (${stepStatusWords[status]})`, text]),
  table: ({ caption, columns, rows }) => [
    caption,
    ...[columns.map(({ label }) => label), ...rows].map((cells) => inRow(cells)),
  ],
  stats: ({ items }) => items.map(({ label, value, delta, hint }) => inRow([`${label}: ${value}`, delta, hint])),
  chart: (block) => {
    const { names, rows } = chartTable(block);
    const unit = block.unit ? ` ${block.unit}` : '';
    const named = (value: string, place: number) =>
      value && `${names.length > 1 ? `${names[place]} ` : ''}${value}${unit}`;
    return rows.map(({ label, values }) => `${label}: ${inRow(values.map(named))}`);
  },
  timeline: ({ items }) => items.flatMap(({ date, title, text }) => [`${date}: ${title}`, text]),
  compare: ({ options }) =>
    options.flatMap(({ name, pick, facts = {}, pros = [], cons = [] }) => [
      pick ? `${name} (my pick)` : name,
      ...Object.entries(facts).map(([term, value]) => `${term}: ${value}`),
      pros.length > 0 && `Pros: ${inRow(pros)}`,
      cons.length > 0 && `Cons: ${inRow(cons)}`,
    ]),
  cards: ({ items }) => items.flatMap(({ title, text, meta }) => [title, text, meta]),
  media: ({ src, kind, caption, items = [] }) => [
    src && (caption ?? mediaName(src, kind)),
    ...items.map((item) => firstText(item, ['caption']) ?? mediaName(firstText(item, ['src', 'url']), kind)),
  ],
  file: ({ path = '', label, note }) => [label ?? pathBaseName(path), note],
  progress: ({ label, value, status, detail }) => [
    inRow([`${label}: ${value === undefined ? (status ?? 'running') : `${Math.round(value * 100)} %`}`, detail]),
  ],
  tabs: ({ tabs }) => tabs.flatMap(({ label, blocks }) => [label, ...blocks.flatMap(blockPhrases)]),
  choice: ({ question, options }) => [question, ...options.map(optionText)],
  form: ({ fields }) =>
    fields.map(({ label, value, options }) => {
      const given = cellText(value) || inRow(options ?? []);
      return given ? `${label}: ${given}` : label;
    }),
  approve: ({ action, amount, risk = 'low', details }) => [
    action,
    amount && amountText(amount),
    risk !== 'low' && `${risk} risk`,
    details,
  ],
  checklist: ({ items }) => items.map(({ text, done }) => (done ? `${text} (${stepStatusWords.done})` : text)),
  timer: ({ label, at, duration, repeat }) => [inRow([label, at ?? duration, repeat])],
  record: ({ instructions, bullets = [], script }) => [instructions, ...bullets, script],
  upload: ({ label, instructions }) => [label, instructions],
  confirm: ({ instructions }) => [instructions],
  review: ({ question, src, options = [] }) => [question, pathBaseName(src), ...options],
};

/** The text with each block's own words in its place, and `between` its phrases. Code stays as it is. */
export function withBlockWords(text: string, between = '\n'): string {
  if (!/```|~~~/.test(text)) return text;
  return splitMessageParts(text)
    .map((part) => partWords(part, between))
    .join('\n');
}

/** The text as somebody hears it who looks at no screen: what it asks of them is said, and what is there to be seen is not. */
export function withAsksSaid(text: string): string {
  if (!/```|~~~/.test(text)) return text;
  const said = splitMessageParts(text).map((part) => {
    const isAsk = part.kind === 'ui' && part.result.ok && isAskBlock(part.result.block);
    return isAsk || part.kind === 'markdown' ? partWords(part, '\n') : '';
  });
  return said.filter(Boolean).join('\n');
}

/** The values of a chart, as they were written, each row under the names of its series. */
export function chartTable({ kind, data, x, y }: BlockOf<'chart'>) {
  const names = [y].flat();
  const rows = data.map((point) => ({ label: cellText(point[x]), values: names.map((name) => cellText(point[name])) }));
  /** Drawn, each would be another number, or none. */
  const unclear = data
    .flatMap((point) => [...names, ...(kind === 'scatter' ? [x] : [])].map((name) => point[name]))
    .filter((value) => typeof value === 'string');
  return { names, rows, unclear };
}

function partWords(part: MessagePart, between: string): string {
  switch (part.kind) {
    case 'markdown':
      return part.text;
    case 'ui':
      return part.result.ok ? blockPhrases(part.result.block).join(between) : `[${part.result.type ?? 'ui'}]`;
    case 'ui-pending':
      return '';
    case 'mermaid':
      return '[diagram]';
    case 'app':
      return `[${part.attrs.title ?? 'app'}]`;
    case 'code':
      return `\`\`\`${part.lang}\n${part.text}\n\`\`\``;
  }
}

function blockPhrases(block: UiBlock): string[] {
  const phrases = presentTexts((phrasesOf[block.type] as (block: UiBlock) => Phrases)(block));
  if (!block.title || phrases[0] === block.title) return phrases.length > 0 ? phrases : [block.type];
  return [block.title, ...phrases];
}

function inRow(texts: Phrases): string {
  return presentTexts(texts).join(', ');
}

function optionText({ label, hint }: ChoiceOption): string {
  return hint ? `${label} (${hint})` : label;
}

/** A picture that is written out in its address has no name. */
function mediaName(src = '', kind = 'media'): string {
  return src.startsWith('data:') ? kind : pathBaseName(src);
}
