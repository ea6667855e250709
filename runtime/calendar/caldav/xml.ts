import { decodeEntities } from '../../../common/text/html-entities.ts';
import type { Turns } from '../in-turns.ts';

/** An element. Of each name only the part after the colon counts: namespaces are not told apart. */
export interface XmlNode {
  /** Lower case. */
  name: string;
  /** As written. */
  attributes: string;
  /** Its own, without that of its children. */
  text: string;
  kids: XmlNode[];
}

const maxDepth = 48;
const maxNodes = 500_000;

const tagPattern = /^<(\/?)(?:[\w.-]+:)?([A-Za-z_][\w.-]*)([\s\S]*)>$/;

/** The first element of a text. Nothing when it breaks off, or is deeper or larger than an honest answer. */
export function* parseXml(xml: string): Turns<XmlNode | undefined> {
  const open: XmlNode[] = [];
  let nodes = 0;
  for (let at = 0, end: number; ; at = end) {
    yield;
    end = at < xml.length ? pieceEnd(xml, at) : -1;
    if (end < 0 || open.length > maxDepth || nodes > maxNodes) return undefined;
    const piece = xml.slice(at, end);
    const top = open.at(-1);
    const [, isEnd, name, attributes = ''] = piece.startsWith('<') ? (tagPattern.exec(piece) ?? []) : [];
    if (!name) {
      if (top) top.text += ownText(piece);
    } else if (isEnd) {
      if (top?.name !== name.toLowerCase()) continue;
      open.pop();
      if (open.length === 0) return top;
    } else {
      const node = { name: name.toLowerCase(), attributes, text: '', kids: [] };
      nodes++;
      top?.kids.push(node);
      if (!attributes.endsWith('/')) open.push(node);
      else if (!top) return node;
    }
  }
}

/** Where the tag, comment or run of text ends that begins here; below 0 when it never does. */
function pieceEnd(xml: string, start: number): number {
  if (xml[start] !== '<') return xml.indexOf('<', start);
  const ending = [
    ['<![CDATA[', ']]>'],
    ['<!--', '-->'],
    ['<?', '?>'],
  ].find(([opening = '']) => xml.startsWith(opening, start))?.[1];
  if (!ending) return tagEnd(xml, start);
  const found = xml.indexOf(ending, start);
  return found < 0 ? found : found + ending.length;
}

/** A quoted value may hold a ">". */
function tagEnd(xml: string, start: number): number {
  const mark = /["'>]/g;
  for (mark.lastIndex = start; ; ) {
    const found = mark.exec(xml);
    if (!found) return -1;
    if (found[0] === '>') return mark.lastIndex;
    mark.lastIndex = xml.indexOf(found[0], mark.lastIndex) + 1;
    if (mark.lastIndex === 0) return -1;
  }
}

/** What a piece that is no tag adds to its element. */
function ownText(piece: string): string {
  if (piece.startsWith('<![CDATA[')) return piece.slice(9, -3);
  return piece.startsWith('<') ? '' : decodeEntities(piece);
}

export function xmlChild(node: XmlNode | undefined, name: string): XmlNode | undefined {
  return node?.kids.find((kid) => kid.name === name);
}

/** The trimmed text at the end of a path of names; nothing when it is empty. */
export function xmlText(node: XmlNode | undefined, ...path: string[]): string | undefined {
  return path.reduce(xmlChild, node)?.text.trim() || undefined;
}

export function xmlAttribute({ attributes }: XmlNode, name: string): string | undefined {
  const found = new RegExp(`(?:^|[\\s:])${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`, 'i').exec(attributes);
  return found ? decodeEntities(found[1] ?? found[2] ?? '') : undefined;
}
