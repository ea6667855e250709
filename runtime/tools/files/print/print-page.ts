import { basename } from 'node:path';
import { marked } from 'marked';
import { escapeHtml } from '../../../../common/text/escape.ts';

const printStyle = `
@page { size: A4; margin: 20mm 20mm 20mm 25mm; }
body { margin: 0; color: #000; font: 11pt/1.45 Arial, "Liberation Sans", Helvetica, sans-serif; overflow-wrap: break-word; }
h1 { font-size: 15pt; }
h2 { font-size: 12.5pt; }
h3 { font-size: 11pt; }
table { width: 100%; border-collapse: collapse; }
th, td { border: 1px solid #999; padding: 4px 8px; vertical-align: top; }
th:not([align]) { text-align: left; }
img { max-width: 100%; }
pre { white-space: pre-wrap; }
`;

export function isPdfPrint(path: string, content: string, base64 = false): boolean {
  return !base64 && /\.pdf$/i.test(path) && !content.startsWith('%PDF-');
}

/** A whole HTML page stays as it is; anything else is read as Markdown. */
export function printPage(content: string, path: string): string {
  const title = basename(path).replace(/\.pdf$/i, '');
  const titleTag = `<title>${escapeHtml(title)}</title>`;
  if (isWholePage(content)) {
    return /<title[\s>]/i.test(content) ? content : content.replace(/<head(\s[^>]*)?>/i, (head) => head + titleTag);
  }
  const body = marked.parse(content, { async: false, gfm: true, breaks: true });
  return `<!doctype html><html><head><meta charset="utf-8">${titleTag}<style>${printStyle}</style></head><body>${body}</body></html>`;
}

function isWholePage(content: string): boolean {
  let rest = content.trimStart();
  while (rest.startsWith('<!--') && rest.includes('-->')) rest = rest.slice(rest.indexOf('-->') + 3).trimStart();
  return /^<(!doctype html|html)[\s>]/i.test(rest);
}
