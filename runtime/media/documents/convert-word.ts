import { xmlAttr } from '../../../common/text/xml-tokens.ts';
import type { XmlVisitor } from './office-package.ts';
import { limitNesting, type OfficePackage, partBeside } from './office-package.ts';
import { type OfficeText, officeLimits, tableRow } from './office-text.ts';

const unread = ['mc:Fallback', 'w:moveFrom', 'w:instrText', 'w:tabs'];
const breaks = new Map(Object.entries({ 'w:tab': '\t', 'w:br': '\n', 'w:cr': '\n' }));
const noteHeadings = new Map(Object.entries({ footnotes: '## Footnotes', endnotes: '## Endnotes' }));
const maxLevel = 6;

interface Paragraph {
  text: string;
  level?: number;
  listed?: boolean;
}

export async function convertWord(office: OfficePackage, out: OfficeText): Promise<void> {
  const document = await office.mainPart('word/document.xml');
  const levels = await headingLevels(office, partBeside(document, 'styles.xml'));
  await office.walk(document, bodyVisitor(levels, out), unread);
  for (const { type, target } of await office.relationships(document)) {
    const heading = noteHeadings.get(type.slice(type.lastIndexOf('/') + 1));
    if (!heading || (await office.attributesOf(target, 't')).length === 0) continue;
    out.push('', heading);
    await office.walk(target, bodyVisitor(levels, out), unread);
  }
}

/** By style id. */
async function headingLevels(office: OfficePackage, part: string): Promise<Map<string, number>> {
  const levels = new Map<string, number>();
  let style: string | undefined;
  await office.walk(part, {
    open(name, attrs) {
      if (name === 'w:style') style = xmlAttr(attrs, 'w:styleId');
      if (!style || levels.has(style)) return;
      const level = name === 'w:name' ? levelOfName(attrs) : name === 'w:outlineLvl' ? outlineLevel(attrs, 9) : 0;
      if (level) levels.set(style, Math.min(level, maxLevel));
    },
  });
  return levels;
}

function levelOfName(attrs: string): number {
  const name = xmlAttr(attrs, 'w:val')?.toLowerCase() ?? '';
  return name === 'title' ? 1 : Number(/^heading *([1-9])$/.exec(name)?.[1] ?? 0);
}

function outlineLevel(attrs: string, max: number): number | undefined {
  const level = Number(xmlAttr(attrs, 'w:val')) + 1;
  return Number.isInteger(level) && level >= 1 && level <= max ? level : undefined;
}

/** Paragraphs nest through text boxes, and tables through their cells. */
function bodyVisitor(levels: Map<string, number>, out: OfficeText): XmlVisitor {
  const paragraphs: Paragraph[] = [];
  const rows: string[][] = [];
  const cells: string[][] = [];
  let inText = false;
  const write = (line: string) => (cells.at(-1) ?? out).push(line);
  return {
    open(name, attrs) {
      const paragraph = paragraphs.at(-1);
      if (name === 'w:p') limitNesting(paragraphs.push({ text: '' }));
      else if (name === 'w:tr') limitNesting(rows.push([]));
      else if (name === 'w:tc') limitNesting(cells.push([]));
      else if (name === 'w:t') inText = true;
      else if (!paragraph) return;
      else if (name === 'w:pStyle') paragraph.level = levels.get(xmlAttr(attrs, 'w:val') ?? '');
      else if (name === 'w:outlineLvl') paragraph.level = outlineLevel(attrs, maxLevel) ?? paragraph.level;
      else if (name === 'w:numPr') paragraph.listed = true;
      else paragraph.text += breaks.get(name) ?? '';
    },
    close(name) {
      if (name === 'w:t') inText = false;
      else if (name === 'w:p') paragraphLines(paragraphs.pop()).forEach(write);
      else if (name === 'w:tc') rows.at(-1)?.push(cells.pop()?.filter(Boolean).join(' ') ?? '');
      else if (name === 'w:tr') {
        const row = rows.pop();
        if (row?.some(Boolean)) write(tableRow(row));
      }
    },
    text(text) {
      const paragraph = paragraphs.at(-1);
      if (inText && paragraph) paragraph.text += text;
    },
  };
}

function paragraphLines({ text, level, listed }: Paragraph = { text: '' }): string[] {
  const lines = text
    .split(/\n+/, officeLimits.chars)
    .map((line) => line.trim())
    .filter(Boolean);
  if (lines.length === 0) return [''];
  if (level) return [`${'#'.repeat(level)} ${lines.join(' ')}`];
  return listed ? lines.map((line, index) => (index === 0 ? `- ${line}` : line)) : lines;
}
