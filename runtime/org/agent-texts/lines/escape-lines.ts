/** The headings of a context that is handed as text to an engine session which lacks it. */
export const rebuiltContextHeadings = {
  record: 'My context so far – my own record, as text, because this session started without it:',
  missed: 'I was stopped before I took this in. From my own record:',
  news: 'What is new:',
};

/** Begins what a part of a split is told, in its own first person. */
export const justSplit = 'I have just split myself:';

const lineBreaks = String.raw`\n\r\v\f\u0085\u2028\u2029`;
const blanks = String.raw`[\t\p{Zs}\p{Cf}]*`;
const inBrackets = String.raw`[^\]${lineBreaks}]`;
const lookalikes = [
  String.raw`\[${inBrackets}{1,200}\]\s`,
  // With a line's number it reads as a header however long it is, and whatever follows.
  String.raw`\[${inBrackets}* #\d`,
  String.raw`·\s`,
  `(?:${Object.values(rebuiltContextHeadings).join('|')})${blanks}(?:$|[${lineBreaks}])`,
];
const lookalikeStart = new RegExp(`(?<=^|[${lineBreaks}])${blanks}(?=${lookalikes.join('|')})`, 'gu');

/** Puts a backslash before whatever in a foreign text would read as a line's header or as a heading of the context. */
export function escapeLines(text: string): string {
  return text.replace(lookalikeStart, '$&\\');
}
