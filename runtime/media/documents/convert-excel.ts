import { oneLine } from '../../../common/text/cut-text.ts';
import { localName, xmlAttr } from '../../../common/text/xml-tokens.ts';
import { excelDates } from './excel-dates.ts';
import type { XmlVisitor } from './office-package.ts';
import { type OfficePackage, partBeside, targetOfType } from './office-package.ts';
import { type OfficeText, officeLimits, tableRow } from './office-text.ts';

export async function convertExcel(office: OfficePackage, out: OfficeText): Promise<void> {
  const workbook = await office.mainPart('xl/workbook.xml');
  const related = await office.relationships(workbook);
  const targets = new Map(related.map(({ id, target }) => [id, target]));
  const stringsPart = targetOfType(related, 'sharedStrings') ?? partBeside(workbook, 'sharedStrings.xml');
  const strings = await sharedStrings(office, stringsPart);
  const styles = targetOfType(related, 'styles') ?? partBeside(workbook, 'styles.xml');
  const texts = { strings, dated: await excelDates(office, workbook, styles) };
  let number = 0;
  for (const attrs of await office.attributesOf(workbook, 'sheet')) {
    const part = targets.get(xmlAttr(attrs, 'r:id') ?? '');
    if (part) number++;
    if (!part || !office.has(part)) continue;
    out.push('', `# ${xmlAttr(attrs, 'name') || `Sheet ${number}`}`);
    await office.walk(part, sheetVisitor(texts, out));
  }
}

async function sharedStrings(office: OfficePackage, part: string): Promise<string[]> {
  const strings: string[] = [];
  const visitor = cellTextVisitor({
    close(name, take) {
      if (name === 'si') strings.push(take());
    },
  });
  await office.walk(part, visitor);
  return strings;
}

interface CellTexts {
  strings: string[];
  /** A number as its style means it. */
  dated(written: string, style: string | undefined): string;
}

function sheetVisitor({ strings, dated }: CellTexts, out: OfficeText): XmlVisitor {
  let cell = '';
  let cells: string[] = [];
  let rowChars = 0;

  function endCell(written: string): void {
    const value = textOf(written);
    // Thousands of cells can name one long shared string.
    rowChars += value.length;
    out.needRoom(rowChars);
    cells[columnOf(cell) ?? cells.length] = value;
  }

  function textOf(written: string): string {
    const type = xmlAttr(cell, 't') ?? 'n';
    if (type === 's') return strings[Number.parseInt(written, 10)] ?? '';
    if (type === 'b') return truth(written);
    return type === 'n' ? dated(written, xmlAttr(cell, 's')) : written;
  }

  function endRow(): void {
    const filled = Array.from(cells.slice(0, cells.findLastIndex(Boolean) + 1), (value = '') => value);
    if (filled.length > 0) out.push(tableRow(filled));
    cells = [];
    rowChars = 0;
  }

  return cellTextVisitor({
    open(name, attrs) {
      if (name === 'c') cell = attrs;
    },
    close(name, take) {
      if (name === 'c') endCell(take());
      if (name === 'row') endRow();
      if (name === 'c') cell = '';
    },
  });
}

/** Goes by local names, and gathers the text of values outside phonetic runs until it is taken. */
function cellTextVisitor(
  inner: Pick<XmlVisitor, 'open'> & { close(name: string, take: () => string): void },
): XmlVisitor {
  let gathered = '';
  let inValue = false;
  let inPhonetic = false;
  const take = () => {
    const text = oneLine(gathered);
    gathered = '';
    return text;
  };
  const note = (name: string, opens: boolean) => {
    if (name === 't' || name === 'v') inValue = opens;
    if (name === 'rPh') inPhonetic = opens;
    return name;
  };
  return {
    open: (name, attrs) => {
      const local = note(localName(name), true);
      inner.open?.(local, attrs);
    },
    close: (name) => inner.close(note(localName(name), false), take),
    text(text) {
      if (inValue && !inPhonetic) gathered += text;
    },
  };
}

function truth(value: string): string {
  return value === '1' ? 'TRUE' : 'FALSE';
}

/** "C7" is 2. Nothing for a column so far out that the gap before it would be all one reads. */
function columnOf(cell: string): number | undefined {
  const letters = /^[A-Z]{1,3}/.exec(xmlAttr(cell, 'r') ?? '')?.[0] ?? '';
  const column = [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1;
  return column >= 0 && column < officeLimits.columns ? column : undefined;
}
