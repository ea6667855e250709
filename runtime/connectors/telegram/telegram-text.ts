import { type MessagePart, splitMessageParts } from '../../../common/blocks/message/split-message-parts.ts';
import { humanId, isPersonId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { flattenMarkdownLinks } from '../../../common/text/markdown-links.ts';
import type { Services } from '../../services.ts';
import { knownMemberName } from '../../visibility/member-names.ts';

const maxMessageChars = 4096;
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

/** A line as the messages that Telegram gets. Whoever reads them there may know no secret of the company. */
export function telegramPieces(services: Services, { authorId, body, attachments }: Message): string[] {
  const files = attachments.map(({ name }) => `[file: ${name}]`);
  const said = [renderForTelegram(body), ...files].filter(Boolean).join('\n');
  return splitForTelegram(services.secrets.redact(`${writerName(services, authorId)}: ${said}`));
}

export function ownerName(services: Services): string {
  return knownMemberName(services, humanId) || 'CEO';
}

function writerName(services: Services, authorId: string): string {
  if (authorId === humanId) return ownerName(services);
  return knownMemberName(services, authorId) || (isPersonId(authorId) ? 'Colleague' : 'Agent');
}

/** Texts that Telegram takes, cut where a reader would pause. */
export function splitForTelegram(text: string, max = maxMessageChars): string[] {
  const pieces: string[] = [];
  let rest = text;
  while (rest.length > max) {
    const piece = rest.slice(0, cutPoint(rest, max));
    pieces.push(piece.trimEnd());
    rest = rest.slice(piece.length).trimStart();
  }
  return [...pieces, rest.trimEnd()].filter(Boolean);
}

function cutPoint(text: string, max: number): number {
  const points = ['\n\n', '\n', ' '].map((pause) => text.lastIndexOf(pause, max));
  return points.find((point) => point >= max / 2) ?? firstChars(text, max).length;
}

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
