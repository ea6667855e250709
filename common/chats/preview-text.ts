import { cutText } from '../text/cut-text.ts';

const fencedBlock = /```([\w-]*)([^\n]*)\n?([\s\S]*?)(?:```|$)/g;
const leadingMark = /^ {0,3}(?:#{1,6}\s+|[-*+]\s+|>\s?|\d+\.\s+)/;

/** A line in one line of plain text, for lists and notices. */
export function previewText(text: string, attachments: readonly { name: string }[] = [], length = 120): string {
  const flat = text.replace(fencedBlock, (_, language, info, body) => `\n${blockLabel(language, info, body)}\n`);
  for (const line of flat.split('\n')) {
    const plain = line
      .replace(leadingMark, '')
      .replace(/[*_`~]/g, '')
      .trim();
    if (plain) return cutText(plain, length);
  }
  return cutText(attachments.map(({ name }) => name).join(', '), length);
}

function blockLabel(language: string, info: string, body: string): string {
  if (language === 'ui') return `[${uiLabel(body)}]`;
  if (language === 'mermaid') return '[diagram]';
  if (language === 'app') return `[${/\btitle="([^"]{1,60})"/.exec(info)?.[1] ?? 'app'}]`;
  return body.split('\n', 1)[0] ?? '';
}

function uiLabel(body: string): string {
  const title = /"title"\s*:\s*"([^"]{1,60})"/.exec(body)?.[1];
  const question = /"(?:question|prompt)"\s*:\s*"((?:[^"\\]|\\.){1,160})"/.exec(body)?.[1];
  const type = /"type"\s*:\s*"([a-z_]{1,20})"/.exec(body)?.[1];
  return title ?? question?.replace(/\\(["\\n])/g, (_, mark) => (mark === 'n' ? ' ' : mark)) ?? type ?? 'ui';
}
