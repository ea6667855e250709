import { oneLine } from '../../../common/text/cut-text.ts';
import { decodeEntities } from '../../../common/text/html-entities.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';

const unseenElements = ['script', 'style', 'noscript', 'template', 'svg', 'iframe'];
const blockElement =
  /^(p|div|br|hr|tr|ul|ol|dl|dt|dd|table|pre|blockquote|section|article|header|footer|nav|main|form|title|h[1-6])$/;

/** A piece of HTML as one line. */
export function htmlText(html: string): string {
  return oneLine(decodeEntities(html.replace(/<[^<>]*>/g, ' ')));
}

export function attrValue(attributes: string, name: string): string | undefined {
  const pattern = new RegExp(`(?:^|\\s)${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)'|([^\\s"'<>]+))`, 'i');
  const [, double, single, bare] = pattern.exec(attributes) ?? [];
  return double ?? single ?? bare;
}

/** A whole page with its lines, headings and links. One pass, so that no page can make it slow. */
export function pageText(html: string, address: string): string {
  const pieces: string[] = [];
  const tags = /<(?:!--|(\/?)([a-z!][a-z0-9-]{0,40})([\s/][^<>]*)?>)/gi;
  let from = 0;
  let link: string | undefined;
  let keepsLines = false;
  const addText = (text: string) => pieces.push(decodeEntities(keepsLines ? text : text.replace(/\s+/g, ' ')));
  for (let tag = tags.exec(html); tag; tag = tags.exec(html)) {
    addText(html.slice(from, tag.index));
    const [, closing, written, attributes = ''] = tag;
    const name = written?.toLowerCase();
    if (!name) tags.lastIndex = endOf(html, /-->/g, tags.lastIndex);
    else if (!closing && unseenElements.includes(name) && !attributes.endsWith('/')) {
      tags.lastIndex = endOf(html, new RegExp(`</${name}\\s*>`, 'gi'), tags.lastIndex);
    } else if (name === 'a') {
      if (closing && link) pieces.push(` (${link})`);
      link = closing ? undefined : linkOf(attributes, address);
    } else pieces.push(markOf(name, Boolean(closing)));
    if (name === 'pre') keepsLines = !closing;
    from = tags.lastIndex;
  }
  addText(html.slice(from));
  const lines = pieces.join('').split('\n');
  return lines
    .map((line) => line.trimEnd().replace(/^ (?=\S)/, ''))
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function endOf(html: string, pattern: RegExp, from: number): number {
  pattern.lastIndex = from;
  return pattern.test(html) ? pattern.lastIndex : html.length;
}

function linkOf(attributes: string, address: string): string | undefined {
  const href = decodeEntities(attrValue(attributes, 'href') ?? '#');
  const url = href.startsWith('#') ? undefined : tryParseUrl(href, address);
  return url && /^(https?|mailto):$/.test(url.protocol) ? url.href : undefined;
}

function markOf(name: string, closing: boolean): string {
  if (closing) return blockElement.test(name) ? '\n' : '';
  if (/^h[1-6]$/.test(name)) return `\n\n${'#'.repeat(Number(name[1]))} `;
  if (name === 'li') return '\n- ';
  if (name === 'td' || name === 'th') return ' | ';
  return blockElement.test(name) ? '\n' : '';
}
