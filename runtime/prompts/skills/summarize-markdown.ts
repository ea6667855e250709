import { cleanLine, cutTrimmed, oneLine } from '../../../common/text/cut-text.ts';
import { parseFrontMatter } from '../../../common/text/front-matter.ts';
import { flattenMarkdownLinks } from '../../../common/text/markdown-links.ts';

const headingMarks = /^#{1,6}\s+(?=\S)/;
const noProse = /^(?:```|<!--|\||-{3,}$)/;

/** One line for a text whose author gave no description: its heading and its first sentence. */
export function summarizeMarkdown(markdown: string, max = 300): string {
  const lines = parseFrontMatter(markdown.replace(/\r\n?/g, '\n'))
    .body.split('\n')
    .map((line) => line.trim());
  const heading = lines.find((line) => headingMarks.test(line))?.replace(headingMarks, '') ?? '';
  const prose = lines.filter((line) => line && !headingMarks.test(line) && !noProse.test(line)).join(' ');
  const plain = oneLine(
    flattenMarkdownLinks(prose)
      .replace(/[*_`>]+/g, '')
      .replace(/^[-+*\d.) ]+/, ''),
  );
  const sentence = /^.{12,}?[.!?](?=\s|$)/.exec(plain)?.[0] ?? plain;
  const standsAlone = sentence.toLowerCase().startsWith(heading.toLowerCase());
  const summary = cleanLine(standsAlone ? sentence : sentence ? `${heading}: ${sentence}` : heading);
  return cutTrimmed(summary, max);
}
