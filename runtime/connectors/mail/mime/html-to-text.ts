import { decodeEntities } from '../../../../common/text/html-entities.ts';

const unseen = new Map(
  ['script', 'style', 'head', 'title', 'template', 'svg'].map((name) => [name, new RegExp(`</${name}[^<>]*>`, 'gi')]),
);
const commentEnd = /-->/g;
/** Without their end these go on, as in every browser; a mail is often read only in part. */
const toTheEnd = ['comment', 'script', 'style', 'title'];
const startsLine = /^(p|div|tr|h[1-6]|table|blockquote|hr|br)$/;
const endsLine = /^(p|div|tr|h[1-6]|ul|ol|table|blockquote|section|article|header|footer)$/;
const href = /(?:^|\s)href\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"']+))/i;

/** Ten times what an agent is shown of a mail, blanks and all. */
const maxTextChars = 500_000;

/** A mail's HTML as an agent reads it. One pass, so that no mail can make it slow. */
export function htmlToText(html: string): string {
  const tags = /<(?:!--|(\/?)([a-z!?][a-z0-9:-]{0,40})([\s/][^<>]*)?>)/gi;
  const unclosed = new Set<string>();
  let pieces: string[] = [];
  let link: { address: string; before: string[] } | undefined;
  let from = 0;
  let left = maxTextChars;

  /** What stands between two tags. */
  const addText = (end?: number) => {
    const text = html.slice(from, end);
    pieces.push(decodeEntities(text.slice(0, left)));
    left -= text.length + 1;
    if (left <= 0) pieces.push('…');
  };
  const skipTo = (name: string, end: RegExp | undefined): void => {
    if (!end || unclosed.has(name)) return;
    // The shortest comment is "<!-->".
    end.lastIndex = tags.lastIndex - (end === commentEnd ? 2 : 0);
    if (end.test(html)) tags.lastIndex = end.lastIndex;
    else if (toTheEnd.includes(name)) tags.lastIndex = html.length;
    else unclosed.add(name);
  };
  const closeLink = () => {
    if (!link) return;
    const { address, before } = link;
    const words = pieces.join('').trim();
    pieces = before;
    pieces.push(address.includes(words) ? address : `${words} (${address})`);
    link = undefined;
  };

  for (let tag = tags.exec(html); tag; tag = tags.exec(html)) {
    addText(tag.index);
    if (left <= 0) break;
    const [, closing, written = '', attributes = ''] = tag;
    const name = written.toLowerCase();
    if (!name) skipTo('comment', commentEnd);
    else if (name === 'a') {
      closeLink();
      const address = closing ? undefined : linkAddress(attributes);
      if (address) {
        link = { address, before: pieces };
        pieces = [];
      }
    } else if (!closing && unseen.has(name) && !attributes.endsWith('/')) skipTo(name, unseen.get(name));
    else pieces.push(link ? markOf(name, closing).replace(/\s+-?/, ' ') : markOf(name, closing));
    from = tags.lastIndex;
  }
  if (left > 0) addText();
  closeLink();
  return tidied(pieces.join(''));
}

function linkAddress(attributes: string): string | undefined {
  const [, double, single, bare] = href.exec(attributes) ?? [];
  const address = decodeEntities(double ?? single ?? bare ?? '').trim();
  return /^https?:/i.test(address) ? address : undefined;
}

function markOf(name: string, closing: string | undefined): string {
  if (closing) return endsLine.test(name) ? '\n' : name === 'td' || name === 'th' ? ' ' : '';
  return name === 'li' ? '\n- ' : startsLine.test(name) ? '\n' : '';
}

function tidied(text: string): string {
  return text
    .replaceAll('\r', '')
    .replace(/[ \t\u00a0]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}
