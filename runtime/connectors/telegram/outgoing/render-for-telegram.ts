import { type MessagePart, splitMessageParts } from '../../../../common/blocks/message/split-message-parts.ts';
import { flattenMarkdownLinks } from '../../../../common/text/markdown-links.ts';

const diagramText = '[diagram – open the app]';
const interactiveText = '[interactive content – open the app]';

/** Code, an escaped mark, and an address. Nothing in them is markup. */
const verbatim = /(`{1,3})([^`\n]+)\1|\\([!-/:-@[-`{-~])|https?:\/\/[^\s<>()[\]`]+/g;
const held = /\ue000(\d+)\ue001/g;

/** In order. What stands between a pair of marks is bounded, so that a long line full of them takes no time. */
const marks: [pattern: RegExp, by: string][] = [
  [/^[ \t]*(?:(?:\*[ \t]*){3,}|(?:-[ \t]*){3,}|(?:_[ \t]*){3,})$/gm, ''],
  [/^ {0,3}#{1,6}[ \t]+/gm, ''],
  [/^([ \t]*)[*+-][ \t]+/gm, '$1• '],
  [/<br\s*\/?>/gi, '\n'],
  [/!\[([^[\]\n]+)\]\([^)\n]{0,2000}\)/g, '[image: $1]'],
  [/!\[\]\([^)\n]{0,2000}\)/g, '[image]'],
  [/\*\*(?=\S)(.{0,2000}?\S)\*\*/g, '$1'],
  [/(?<!\w)__(?=\S)(.{0,2000}?\S)__(?!\w)/g, '$1'],
  [/~~(?=\S)(.{0,2000}?\S)~~/g, '$1'],
  [/(?<![*\w])\*(?=[^\s*])([^*\n]{0,2000}?[^\s*])\*(?![*\w])/g, '$1'],
];

/** A line's body as plain text: Telegram shows no Markdown, and nothing that can be pressed. */
export function renderForTelegram(body: string): string {
  const texts = splitMessageParts(body).map(partText);
  return texts
    .filter((text, index) => text.trim() && !(text === texts[index - 1] && isPlaceholder(text)))
    .join('\n\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function partText(part: MessagePart): string {
  switch (part.kind) {
    case 'markdown':
      return flattenMarkdown(part.text);
    case 'code':
      return part.text.replace(/^(?:[ \t]*\n)+/, '').trimEnd();
    case 'mermaid':
      return diagramText;
    default:
      return interactiveText;
  }
}

function isPlaceholder(text: string): boolean {
  return text === diagramText || text === interactiveText;
}

function flattenMarkdown(text: string): string {
  const kept = new Map<string, string>();
  // The same piece gets the same mark, since a link that is its own label shows once.
  const hold = (piece: string) => {
    const mark = kept.get(piece) ?? `\ue000${kept.size}\ue001`;
    kept.set(piece, mark);
    return mark;
  };
  const marked = text
    .replace(held, '')
    .replace(verbatim, (whole, _quotes, code?: string, escaped?: string) => hold(code ?? escaped ?? whole));
  const plain = marks.reduce((rest, [pattern, by]) => rest.replace(pattern, by), marked);
  const pieces = [...kept.keys()];
  return flattenMarkdownLinks(plain, true).replace(held, (_, index) => pieces[Number(index)] ?? '');
}
