import { oneLine } from '../../../common/text/cut-text.ts';
import { xmlAttr } from '../../../common/text/xml-tokens.ts';
import { limitNesting, type OfficePackage, type XmlVisitor } from './office-package.ts';
import { type OfficeText, officeLimits, tableRow } from './office-text.ts';

/** What was deleted, remarks, and words that no page shows. */
const unread = [
  'text:tracked-changes',
  'table:tracked-changes',
  'table:content-validations',
  'office:annotation',
  'text:note-citation',
  'text:ruby-text',
  'svg:title',
  'svg:desc',
];
const breaks = new Map(Object.entries({ 'text:tab': '\t', 'text:line-break': '\n', 'text:s': ' ' }));
const cellNames = ['table:table-cell', 'table:covered-table-cell'];
const blockNames = new Set([
  'table:table-row',
  ...cellNames,
  'text:note',
  'draw:page',
  'draw:frame',
  'presentation:notes',
]);

/** An element whose lines are written together at its end; those of a row are its cells. */
interface Block {
  name: string;
  attrs: string;
  lines: string[];
  /** Of the lines that were written to it. */
  chars: number;
  title?: string;
}

/** Texts, sheets and slides of LibreOffice: all three keep what they hold in one part, in the same elements. */
export async function convertOpenDocument(office: OfficePackage, out: OfficeText): Promise<void> {
  const notes: string[] = [];
  await office.walk('content.xml', bodyVisitor(out, notes), unread);
  if (notes.length > 0) out.push('', '## Footnotes');
  for (const note of notes) out.push(note);
}

function bodyVisitor(out: OfficeText, notes: string[]): XmlVisitor {
  const blocks: Block[] = [];
  const paragraphs: { text: string; mark: string }[] = [];
  let isSheet = false;
  let isItem = false;
  let slides = 0;
  /** What waits in open blocks, and in notes. */
  let held = 0;
  const write = (line: string) => {
    const block = blocks.at(-1);
    if (!block) return out.push(line);
    held += line.length + 1;
    out.needRoom(held);
    block.lines.push(line);
    block.chars += line.length + 1;
  };

  function endRow({ lines, attrs }: Block): void {
    const filled = lines.slice(0, lines.findLastIndex(Boolean) + 1);
    if (filled.length === 0) return;
    const row = tableRow(filled);
    for (let left = countIn(attrs, 'table:number-rows-repeated'); left > 0; left--) write(row);
  }

  function endCell({ lines, attrs }: Block): void {
    const row = blocks.at(-1);
    if (row?.name !== 'table:table-row') return;
    const text = oneLine(lines.filter(Boolean).join(' '));
    const room = Math.max(1, officeLimits.columns - row.lines.length);
    const cells = Array<string>(Math.min(room, countIn(attrs, 'table:number-columns-repeated'))).fill(text);
    // A few elements can stand for many cells with a long text.
    out.needRoom(cells.length * text.length);
    row.lines.push(...cells);
  }

  function endBlock(block: Block): void {
    const { name, attrs, lines, title } = block;
    const slide = blocks.find((one) => one.name === 'draw:page');
    if (name === 'table:table-row') endRow(block);
    else if (cellNames.includes(name)) endCell(block);
    else if (name === 'text:note') for (const line of lines) notes.push(line);
    else if (name === 'draw:frame' && slide && xmlAttr(attrs, 'presentation:class') === 'title') {
      slide.title = oneLine(lines.join(' '));
    } else {
      if (name === 'draw:page') ['', `# Slide ${++slides}${title ? `: ${title}` : ''}`].forEach(write);
      const lead = name === 'presentation:notes' ? 'Notes: ' : '';
      for (const [index, line] of lines.filter(Boolean).entries()) write(index === 0 ? `${lead}${line}` : line);
    }
  }

  return {
    open(name, attrs) {
      const paragraph = paragraphs.at(-1);
      if (blockNames.has(name)) limitNesting(blocks.push({ name, attrs, lines: [], chars: 0 }));
      else if (name === 'office:spreadsheet') isSheet = true;
      else if (name === 'table:table' && isSheet) ['', `# ${xmlAttr(attrs, 'table:name')}`].forEach(write);
      else if (name === 'text:list-item') isItem = true;
      else if (name === 'text:p' || name === 'text:h') {
        const level = name === 'text:h' ? Math.min(6, countIn(attrs, 'text:outline-level')) : 0;
        limitNesting(paragraphs.push({ text: '', mark: level ? `${'#'.repeat(level)} ` : isItem ? '- ' : '' }));
        isItem = false;
      } else if (paragraph) paragraph.text += breaks.get(name) ?? '';
    },
    close(name) {
      if (name === 'text:p' || name === 'text:h') {
        const { text, mark } = paragraphs.pop() ?? { text: '', mark: '' };
        const lines = text.split('\n', officeLimits.chars).map((line) => line.trim());
        for (const [index, line] of lines.entries()) write(line && index === 0 ? `${mark}${line}` : line);
      } else if (blocks.at(-1)?.name === name) {
        const block = blocks.pop();
        if (!block) return;
        if (name !== 'text:note') held -= block.chars;
        endBlock(block);
      }
    },
    text(text) {
      const paragraph = paragraphs.at(-1);
      if (paragraph) paragraph.text += text.replace(/\s+/g, ' ');
    },
  };
}

function countIn(attrs: string, name: string): number {
  return Math.max(1, Number.parseInt(xmlAttr(attrs, name) ?? '', 10) || 1);
}
