import { localName, xmlTokens } from '../../../common/text/xml-tokens.ts';
import type { Turns } from '../../../machine/in-turns.ts';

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

/** The first element of a text. Nothing when it breaks off, or is deeper or larger than an honest answer. */
export function* parseXml(xml: string): Turns<XmlNode | undefined> {
  const open: XmlNode[] = [];
  let nodes = 0;
  for (const token of xmlTokens(xml)) {
    const top = open.at(-1);
    if (token.kind === 'pause') yield;
    else if (token.kind === 'text') {
      if (top) top.text += token.text;
    } else if (token.kind === 'close') {
      if (top?.name !== localName(token.name).toLowerCase()) continue;
      open.pop();
      if (open.length === 0) return top;
    } else {
      const node = { name: localName(token.name).toLowerCase(), attributes: token.attrs, text: '', kids: [] };
      if (++nodes > maxNodes || open.length > maxDepth) return undefined;
      top?.kids.push(node);
      if (!token.empty) open.push(node);
      else if (!top) return node;
    }
  }
  return undefined;
}

export function xmlChild(node: XmlNode | undefined, name: string): XmlNode | undefined {
  return node?.kids.find((kid) => kid.name === name);
}

/** The trimmed text at the end of a path of names; nothing when it is empty. */
export function xmlText(node: XmlNode | undefined, ...path: string[]): string | undefined {
  return path.reduce(xmlChild, node)?.text.trim() || undefined;
}
