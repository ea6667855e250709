import { expect, test } from 'vitest';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { oneLine } from '../../../common/text/cut-text.ts';
import { resourcesDir } from '../../../scripts/folders.ts';
import { skillArchive } from '../../../tests/support/skill-archive.ts';
import { damaged, lyingZip, pdfOf, sample } from '../samples.test-support.ts';
import { type DocumentPart, readOfficeText } from './document-text.ts';
import { pdfLimits, pdfPageCount, readPdfPages } from './pdf-text.ts';

const paths = { resources: resourcesDir };
/** Or what a refusal says. */
const officeText = (...given: Parameters<typeof readOfficeText>) =>
  readOfficeText(...given).then(
    ({ text }) => text,
    (error) => (error instanceof OstrelError ? error.message : Promise.reject(error)),
  );

test.each([
  ['letter.docx', 'docx', '## Office lease\nThe rent is 900 €.\n- Pay monthly\n| Room | a/b |'],
  ['sheet.xlsx', 'xlsx', '# sheet\n| Item | Count | Paid |\n| Desk |  | TRUE |\n| Lamp | 2.5 |'],
  [
    'dates.xlsx',
    'xlsx',
    '# dates\n| Day | When | Time | Length | Share | Price | Count |\n| 2026-10-05 | 2026-10-05 14:30 | 08:15 | 36:05:30 | 0.12345 | 1234.5678 | 46300 |',
  ],
  ['sheet.ods', 'ods', '# sheet\n| Item | Count | Paid |\n| Desk |  | TRUE |\n| Lamp | 2.5 |'],
  ['talk.pptx', 'pptx', '# Slide 1: Moving in\nKeys on Monday\nNotes: Speak slowly'],
] as const)('%s reads as Markdown, and damage to it gives no error', async (name, kind, text) => {
  expect(await officeText(sample(name), kind)).toBe(text);
  for (const broken of damaged(sample(name), 40)) expect(await officeText(broken, kind)).toBeTypeOf('string');
});

const paragraph = (text: string) => `<w:p><w:t>${text}</w:t></w:p>`;

test.each<[string, () => string, RegExp]>([
  ['inflates beyond its limit', () => paragraph('a') + ' '.repeat(33 * mebibyte), /^This document unpacks to more/],
  ['has endless text', () => paragraph('word '.repeat(20)).repeat(20_000), /word$/],
  ['nests without end', () => '<w:tr><w:tc>'.repeat(100_000) + paragraph('a') + '</w:tc></w:tr>'.repeat(100_000), /^$/],
  ['never closes a tag', () => paragraph('a') + `<a "'`.repeat(300_000), /^a$/],
  [
    'defines entities',
    () => `<!DOCTYPE d [<!ENTITY e SYSTEM "/etc/passwd">]>${paragraph('&e;&lt;&#x41;&#0;')}`,
    /^&e;<A$/,
  ],
])('a document that %s does no harm', async (_, xml, text) => {
  expect(await officeText(lyingZip('word/document.xml', xml()), 'docx')).toMatch(text);
});

test('a cell far to the right says in which column it stands', async () => {
  const cells = ['A1', 'CV1', 'CW1', 'DB1'].map((place) => `<c r="${place}" t="str"><v>${place}</v></c>`).join('');
  const workbook = skillArchive({
    'xl/workbook.xml': '<workbook><sheets><sheet name="Plan" r:id="r1"/></sheets></workbook>',
    'xl/_rels/workbook.xml.rels': '<Relationship Id="r1" Type="x/worksheet" Target="plan.xml"/>',
    'xl/plan.xml': `<worksheet><sheetData><row>${cells}</row></sheetData></worksheet>`,
  });
  expect(await officeText(workbook, 'xlsx')).toMatch(/\| A1 \|(?: {2}\|){98} CV1 \| CW: CW1 \| DB: DB1 \|$/);
});

const item = (text: string) => `<text:list-item><text:p>${text}</text:p></text:list-item>`;
const cell = (text: string, attrs = '') => `<table:table-cell ${attrs}><text:p>${text}</text:p></table:table-cell>`;

test.each([
  [
    'odt',
    `<text:tracked-changes><text:p>Deleted</text:p></text:tracked-changes>
     <text:h text:outline-level="2">Office <text:span>lease</text:span></text:h>
     <text:p>The rent<text:s text:c="2"/>is\n 900 €.<text:note><text:note-citation>1</text:note-citation>
     <text:note-body><text:p>Without heating</text:p></text:note-body></text:note></text:p>
     <text:list>${item('Pay monthly')}</text:list>
     <table:table><table:table-row>${cell('Room')}${cell('a|b')}</table:table-row></table:table>`,
    '## Office lease\nThe rent is 900 €.\n- Pay monthly\n| Room | a/b |\n\n## Footnotes\nWithout heating',
  ],
  [
    'ods',
    `<office:spreadsheet><table:table table:name="May">
     <table:table-row table:number-rows-repeated="2">${cell('1', 'table:number-columns-repeated="2"')}</table:table-row>
     <table:table-row table:number-rows-repeated="1048574"><table:table-cell table:number-columns-repeated="16384"/></table:table-row>
     </table:table></office:spreadsheet>`,
    '# May\n| 1 | 1 |\n| 1 | 1 |',
  ],
  [
    'odp',
    `<draw:page><draw:frame presentation:class="title"><draw:text-box><text:p>Moving in</text:p></draw:text-box></draw:frame>
     <draw:frame><draw:text-box><text:p>Keys on Monday</text:p></draw:text-box></draw:frame>
     <presentation:notes><draw:frame><draw:text-box><text:p>Speak slowly</text:p></draw:text-box></draw:frame>
     </presentation:notes></draw:page>`,
    '# Slide 1: Moving in\nKeys on Monday\nNotes: Speak slowly',
  ],
] as const)('an .%s reads as Markdown', async (kind, xml, text) => {
  expect(await officeText(lyingZip('content.xml', xml), kind)).toBe(text);
});

test.each(['table:table', 'draw:frame', 'text:note'])(
  'a long text that is repeated without end in a %s is given up',
  async (place) => {
    const many = cell('word '.repeat(2000), 'table:number-columns-repeated="16384"');
    const row = `<table:table-row table:number-rows-repeated="1048576">${many}</table:table-row>`;
    const xml = `<${place}>${row}</${place}>`.repeat(3);
    expect((await officeText(lyingZip('content.xml', xml), 'ods')).length).toBeLessThan(1_000_000);
  },
);

test.each(['<x/>', '<<<<', '<!x>', '&#0;'])('other work goes on while a document full of %s is read', async (piece) => {
  let rounds = 0;
  let reading = true;
  const count = () => {
    rounds++;
    if (reading) setImmediate(count);
  };
  count();
  await readOfficeText(lyingZip('word/document.xml', piece.repeat(200_000)), 'docx');
  reading = false;
  expect(rounds).toBeGreaterThan(10);
});

test('a PDF gives the words that pdftotext finds, or says why it gives none', { timeout: 90_000 }, async () => {
  const limits = { ...pdfLimits, ms: 60_000 };
  const read = (bytes: Buffer, within = limits) =>
    readPdfPages(paths, bytes, 1, within).then(({ text }) => oneLine(text), errorText);
  const letter = sample('letter.pdf');
  expect(
    await Promise.all([
      read(letter),
      read(sample('locked.pdf')),
      read(letter.subarray(0, 900)),
      read(letter, { ...limits, ms: 1 }),
      pdfPageCount(paths, sample('101-pages.pdf')),
    ]),
  ).toEqual([
    'Office lease The rent is 900 €. 1. Pay monthly Room a|b',
    'This PDF is locked with a password: I need an unlocked copy.',
    'This PDF cannot be read: it is damaged or too complicated.',
    'The PDF took too long to read.',
    101,
  ]);
});

const sheetOf = (rows: number) => {
  const cells = (row: number) =>
    `<table:table-cell><text:p>Contact ${row} ${'x'.repeat(60)}</text:p></table:table-cell>`;
  const all = Array.from({ length: rows }, (_, row) => `<table:table-row>${cells(row + 1)}</table:table-row>`);
  return lyingZip('content.xml', `<office:spreadsheet><table:table>${all.join('')}</table:table></office:spreadsheet>`);
};

const longSheet = sheetOf(30_000);
const longPdf = pdfOf(Array.from({ length: 130 }, (_, n) => `Page ${n + 1} of it`));

test.each<[string, (from: number) => Promise<DocumentPart>, number]>([
  ['a sheet', (from) => readOfficeText(longSheet, 'ods', from), 30_000],
  ['a PDF', (from) => readPdfPages(paths, longPdf, from, { ...pdfLimits, ms: 60_000, chars: 1000 }), 130],
])('%s that is too long for one reading is read on, with no line lost', { timeout: 90_000 }, async (_, read, count) => {
  const lines: string[] = [];
  let readings = 0;
  for (let from: number | undefined = 1; from; readings++) {
    const part = await read(from);
    lines.push(...part.text.split('\n'));
    from = part.next;
  }
  expect(readings).toBeGreaterThan(1);
  const numbers = lines.map((line) => Number(/(?:Contact|Page) (\d+)/.exec(line)?.[1])).filter(Boolean);
  expect(numbers).toEqual(Array.from({ length: count }, (_, index) => index + 1));
});

test('a PDF with a flipped bit gives text or a refusal', { timeout: 120_000 }, async () => {
  const flipped = [...damaged(sample('letter.pdf'), 5)].filter((_, place) => place % 2 === 1);
  for (const bytes of flipped) {
    const read = readPdfPages(paths, bytes, 1, { ...pdfLimits, ms: 60_000 });
    expect(await read.then(() => 'text', errorText)).toMatch(/^text$|^This PDF cannot be read/);
  }
});

test('a small PDF that unpacks to a great deal is given up at the limit of memory', { timeout: 120_000 }, async () => {
  const read = async (blankMegabytes: number) => {
    const limits = { ...pdfLimits, ms: 60_000, bytes: 300 * mebibyte };
    return (await readPdfPages(paths, pdfOf(['Hello'], blankMegabytes), 1, limits)).text;
  };
  expect(await read(1)).toBe('Hello');
  await expect(read(300)).rejects.toThrow('This PDF cannot be read');
});
