import type { Token, Tokens } from 'marked';
import { oneLine } from '../text/cut-text.ts';
import { visibleText } from '../text/visible-text.ts';
import { messageMarkdown } from './message-markdown.ts';

const entity = /&#?\w+;/;

/**
 * The words of a text, line by line, as the page draws them from the same tree. Nothing for a text whose reader may have
 * seen something else: with a table, code or a picture, which can reach out of sight, or with struck out words, entities,
 * empty lines that are drawn, or characters that hide or turn round what stands beside them.
 */
export function shownLines(markdown: string): string[] | undefined {
  if (visibleText(markdown) !== markdown || entity.test(markdown)) return undefined;
  const lines = linesOf(messageMarkdown.lexer(markdown)).map((line) => line && oneLine(line));
  return lines.every((line): line is string => Boolean(line)) ? lines : undefined;
}

type Words = string | undefined;

function linesOf(blocks: readonly Token[]): Words[] {
  return blocks.flatMap((block): Words[] => {
    switch (block.type) {
      case 'space':
      case 'def':
      case 'checkbox':
        return [];
      case 'paragraph':
      case 'heading':
      case 'text':
        return wordsOf(block.tokens)?.split('\r') ?? [undefined];
      case 'blockquote':
        return linesOf(block.tokens ?? []);
      case 'list':
        return (block as Tokens.List).items.flatMap(({ tokens }) =>
          tokens.length > 0 ? linesOf(tokens) : [undefined],
        );
      default:
        return [undefined];
    }
  });
}

/** With "\r" for each line break that is drawn. */
function wordsOf(marks: readonly Token[] = []): Words {
  const words = marks.map((mark): Words => {
    switch (mark.type) {
      case 'text':
        return mark.tokens ? wordsOf(mark.tokens) : mark.text;
      case 'escape':
      case 'codespan':
        return mark.text;
      case 'strong':
      case 'em':
      // Of a link its label shows, and where it leads only to those who point at it.
      case 'link':
        return wordsOf(mark.tokens);
      case 'path':
        return `${mark.lead}${mark.path}`;
      case 'taskRef':
        return mark.raw;
      case 'br':
        return '\r';
      default:
        return undefined;
    }
  });
  return words.includes(undefined) ? undefined : words.join('');
}
