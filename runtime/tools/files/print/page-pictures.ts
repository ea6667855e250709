import { escapeHtml } from '../../../../common/text/escape.ts';
import { decodeEntities } from '../../../../common/text/html-entities.ts';

/** Gets the address of a picture and the element that names it, and gives what stands there instead, if anything. */
type GiveAddress = (address: string, element: string) => string | undefined;

/** By element, the attributes in which a page names a picture. */
const pictureAttributes: Record<string, string[]> = {
  img: ['src', 'srcset'],
  source: ['srcset'],
  input: ['src'],
  video: ['poster'],
  image: ['href', 'xlink:href'],
  object: ['data'],
  embed: ['src'],
  ...Object.fromEntries(['body', 'table', 'tr', 'td', 'th'].map((name) => [name, ['background']])),
};

// Each of these finds its end in one go, however broken the page: an agent may have fetched it from anywhere.
const opening = /<!--|<([a-z][^\s/>]*)/gi;
const attribute = /([\s/]*)([^\s/>=]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]*)))?/y;
const rawText = /^(?:style|script|textarea|title|xmp|noembed|noframes|iframe)$/;
const styleParts =
  /\/\*(?:[\s\S]*?\*\/|[\s\S]*$)|url\(\s*(?:"([^"\n]*)"?|'([^'\n]*)'?|([^)\s"']*))|"[^"\\\n]*(?:\\[\s\S][^"\\\n]*)*"?|'[^'\\\n]*(?:\\[\s\S][^'\\\n]*)*'?/gi;

/** The page with other addresses for its pictures: those of its elements and of the styles in it. */
export function withPictures(html: string, give: GiveAddress): string {
  const parts: string[] = [];
  let copied = 0;
  const replace = (start: number, end: number, text: string) => {
    parts.push(html.slice(copied, start), text);
    copied = end;
  };
  opening.lastIndex = 0;
  for (let found = opening.exec(html); found; found = opening.exec(html)) {
    const name = found[1]?.toLowerCase();
    let at = opening.lastIndex;
    if (name === undefined) {
      // It may end as soon as it begins: "<!-->".
      at = html.indexOf('-->', at - 2);
      if (at < 0) break;
    }
    for (attribute.lastIndex = at; name !== undefined; ) {
      const [written, space = '', key = '', ...values] = attribute.exec(html) ?? [];
      if (written === undefined) break;
      const value = decodeEntities(values.find((one) => one !== undefined) ?? '');
      const given = newValue(name, key.toLowerCase(), value, give);
      if (given !== value) replace(at, attribute.lastIndex, `${space}${key}="${escapeHtml(given)}"`);
      at = attribute.lastIndex;
    }
    if (name !== undefined && rawText.test(name)) {
      const start = html.indexOf('>', at) + 1;
      if (start === 0) break;
      const end = endOfText(html, name, start);
      if (name === 'style') replace(start, end, withStylePictures(html.slice(start, end), give));
      at = end;
    }
    opening.lastIndex = at;
  }
  return parts.join('') + html.slice(copied);
}

function newValue(element: string, key: string, value: string, give: GiveAddress): string {
  if (key === 'style') return withStylePictures(value, give);
  // Its styles may name pictures too.
  const isStyles = element === 'link' && key === 'href' && /\.css$/i.test(value);
  if (!isStyles && !pictureAttributes[element]?.includes(key)) return value;
  return key === 'srcset' ? withSetOfPictures(value, give) : (give(value.trim(), element) ?? value);
}

/** "a.png 1x, b.png 2x" */
function withSetOfPictures(value: string, give: GiveAddress): string {
  let isAddress = true;
  const words = value.trim().split(/\s+/);
  return words
    .map((word) => {
      const [wasAddress, isLast] = [isAddress, word.endsWith(',')];
      isAddress = isLast;
      const address = isLast ? word.slice(0, -1) : word;
      return wasAddress ? (give(address, 'img') ?? address) + (isLast ? ',' : '') : word;
    })
    .join(' ');
}

function withStylePictures(css: string, give: GiveAddress): string {
  return css.replace(styleParts, (part, ...groups: (string | undefined)[]) => {
    const address = groups.slice(0, 3).find((one) => one !== undefined);
    const given = address === undefined ? undefined : give(address.trim(), 'style');
    return given === undefined ? part : `url("${given}"`;
  });
}

/** Where the text of a style or script ends; in a page that breaks off, at its end. */
function endOfText(html: string, name: string, start: number): number {
  const closing = new RegExp(`</${name}(?=[\\s/>])`, 'gi');
  closing.lastIndex = start;
  return closing.exec(html)?.index ?? html.length;
}
