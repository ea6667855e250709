import { keepNewest } from '../keep-newest.ts';

type XmlToken =
  | { kind: 'text'; text: string }
  | { kind: 'open'; name: string; attrs: string; empty: boolean }
  | { kind: 'close'; name: string }
  /** A good moment to let other work have its turn. */
  | { kind: 'pause' };

const charsPerPause = 32_768;
/** No attribute that is read is longer in a real document. */
const maxValueChars = 4096;
const cdataStart = '<![CDATA[';
/** What is no tag, with what ends it. */
const sections = Object.entries({ '<!--': '-->', [cdataStart]: ']]>', '<?': '?>', '<!': '>' });
const namedEntities: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" };
const tagName = /[A-Za-z_][\w.:-]*/y;
const attributeMatchers = new Map<string, RegExp>();

/** One scan forwards, without a tree. No entity of the document's own is expanded. */
export function* xmlTokens(xml: string): Generator<XmlToken> {
  for (let at = 0, pauseAt = 0; at < xml.length; ) {
    if (at >= pauseAt) {
      pauseAt = at + charsPerPause;
      yield { kind: 'pause' };
    }
    const start = xml.indexOf('<', at);
    if (start !== at) yield* textTokens(xml.slice(at, start < 0 ? undefined : start));
    if (start < 0) return;
    const section =
      '!?'.includes(xml.charAt(start + 1)) && sections.find(([opening]) => xml.startsWith(opening, start));
    if (section) {
      const [opening, closing] = section;
      const end = xml.indexOf(closing, start + opening.length);
      if (end < 0) return;
      if (opening === cdataStart) yield { kind: 'text', text: xml.slice(start + opening.length, end) };
      at = end + closing.length;
    } else {
      const tag = tagAt(xml, start);
      if (tag) yield tag.token;
      at = (tag?.end ?? start) + 1;
    }
  }
}

export function xmlAttr(attrs: string, name: string): string | undefined {
  const matcher =
    attributeMatchers.get(name) ??
    new RegExp(`(?:^|\\s)${name.replace(/\W/g, '\\$&')}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`);
  keepNewest(attributeMatchers.set(name, matcher), 200);
  const match = matcher.exec(attrs);
  return match ? decodeEntities((match[1] ?? match[2] ?? '').slice(0, maxValueChars)) : undefined;
}

export function localName(name: string): string {
  return name.slice(name.indexOf(':') + 1);
}

/** A long text comes in pieces, each cut before an entity: millions of them at once take many seconds. */
function* textTokens(text: string): Generator<XmlToken> {
  let at = 0;
  for (let cut = text.indexOf('&', charsPerPause); cut >= 0; cut = text.indexOf('&', at + charsPerPause)) {
    yield { kind: 'text', text: decodeEntities(text.slice(at, cut)) };
    yield { kind: 'pause' };
    at = cut;
  }
  yield { kind: 'text', text: decodeEntities(text.slice(at)) };
}

function tagAt(xml: string, start: number): { token: XmlToken; end: number } | undefined {
  const closes = xml[start + 1] === '/';
  tagName.lastIndex = start + (closes ? 2 : 1);
  const name = tagName.exec(xml)?.[0];
  const nameEnd = tagName.lastIndex;
  const end = name ? tagEnd(xml, nameEnd) : -1;
  if (!name || end < 0) return undefined;
  if (closes) return { token: { kind: 'close', name }, end };
  const empty = xml[end - 1] === '/';
  return { token: { kind: 'open', name, attrs: xml.slice(nameEnd, empty ? end - 1 : end), empty }, end };
}

function tagEnd(xml: string, from: number): number {
  for (let at = from; at < xml.length; at++) {
    const char = xml[at];
    if (char === '>') return at;
    if (char === '"' || char === "'") at = xml.indexOf(char, at + 1);
    if (char === '<' || at < 0) break;
  }
  return -1;
}

function decodeEntities(text: string): string {
  if (!text.includes('&')) return text;
  return text.replace(/&(?:(lt|gt|amp|quot|apos)|#(\d+|x[\da-fA-F]+));/g, (_, name?: string, number?: string) => {
    if (name) return namedEntities[name] ?? '';
    const code = Number(`0${number}`);
    return code >= 1 && code <= 0x10ffff ? String.fromCodePoint(code) : '';
  });
}
