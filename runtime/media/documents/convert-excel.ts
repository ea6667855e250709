import { oneLine } from '../../../common/text/cut-text.ts';
import { localName, xmlAttr } from '../../../common/text/xml-tokens.ts';
import { dayMs, hoursAndMinutes, secondMs, twoDigits } from '../../../common/time/durations.ts';
import { type OfficePackage, partBeside, targetOfType, type XmlVisitor } from './office-package.ts';
import { type OfficeText, officeLimits, tableRow } from './office-text.ts';

/** Excel's own formats, which no workbook writes down. */
const builtIn: [first: number, last: number, kind: DateKind][] = [
  [14, 17, 'date'],
  [18, 21, 'time'],
  [22, 22, 'date'],
  [27, 36, 'date'],
  [45, 45, 'time'],
  [46, 46, 'length'],
  [47, 47, 'time'],
  [50, 58, 'date'],
];
/** Days from Excel's day 0 to 1970. */
const daysBefore1970 = 25_569;
/** Those of workbooks that count from 1904. */
const later1904 = 1462;
const lastDay = 2_958_465;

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
    const letters = /^[A-Z]{1,3}/.exec(xmlAttr(cell, 'r') ?? '')?.[0];
    const column = letters ? columnOf(letters) : cells.length;
    if (column < officeLimits.columns) cells[column] = value;
    // So far out, the gap before it would be all one reads: without one, the cell says where it stands.
    else if (value) cells.push(letters ? `${letters}: ${value}` : value);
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

/** "C" is 2. */
function columnOf(letters: string): number {
  return [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1;
}

/** What a number format makes of a number: a day, a time of day, or a length of time. */
type DateKind = 'date' | 'time' | 'length';

/** Writes the numbers of a workbook that are shown as dates and times as what they mean. All others keep their digits. */
async function excelDates(office: OfficePackage, workbook: string, styles: string) {
  const kinds = await dateKinds(office, styles);
  const [properties = ''] = await office.attributesOf(workbook, 'workbookPr');
  const shift = /^(1|true)$/.test(xmlAttr(properties, 'date1904') ?? '') ? later1904 : 0;
  return (written: string, style: string | undefined): string => {
    const kind = kinds[Number(style ?? 0)];
    const days = kind && written ? Number(written) : Number.NaN;
    if (!kind || !(days >= 0 && days <= lastDay)) return written;
    return kind === 'length' ? lengthText(days) : dateText(days, kind, shift);
  };
}

function dateText(days: number, kind: DateKind, shift: number): string {
  if (kind === 'time' && days < 1) return lengthText(days).padStart(5, '0');
  // Excel takes 1900 for a leap year, so its first two months lie a day off.
  const known = days + shift < 60 ? days + shift + 1 : days + shift;
  const at = Math.round(((known - daysBefore1970) * dayMs) / secondMs) * secondMs;
  const [date = '', time = ''] = new Date(at).toISOString().slice(0, 19).split('T');
  return time === '00:00:00' && kind === 'date' ? date : `${date} ${time.replace(/:00$/, '')}`;
}

/** "36:05" or "0:00:30" */
function lengthText(days: number): string {
  const seconds = Math.round((days * dayMs) / secondMs);
  return hoursAndMinutes(Math.floor(seconds / 60)) + (seconds % 60 ? `:${twoDigits(seconds % 60)}` : '');
}

/** By the numbers that cells name their styles with. */
async function dateKinds(office: OfficePackage, styles: string): Promise<(DateKind | undefined)[]> {
  const written = new Map<number, DateKind | undefined>();
  const kinds: (DateKind | undefined)[] = [];
  let ofCells = false;
  await office.walk(styles, {
    open(name, attrs) {
      const local = localName(name);
      const id = Number(xmlAttr(attrs, 'numFmtId') ?? 0);
      if (local === 'numFmt') written.set(id, kindOfFormat(xmlAttr(attrs, 'formatCode') ?? ''));
      if (local === 'cellXfs') ofCells = true;
      if (local !== 'xf' || !ofCells) return;
      kinds.push(written.has(id) ? written.get(id) : builtIn.find(([first, last]) => id >= first && id <= last)?.[2]);
    },
    close(name) {
      if (localName(name) === 'cellXfs') ofCells = false;
    },
  });
  return kinds;
}

function kindOfFormat(code: string): DateKind | undefined {
  // Quoted words, single signs and colours say nothing of the number.
  const [format = ''] = code.replace(/"[^"]*"|[\\_*]./g, '').split(';');
  if (/\[(h+|m+|s+)\]/i.test(format)) return 'length';
  const signs = format.replace(/\[[^\]]*\]|general|am\/pm|a\/p/gi, '');
  if (/[dy]/i.test(signs)) return 'date';
  if (/[hs]/i.test(signs)) return 'time';
  return /m/i.test(signs) ? 'date' : undefined;
}
