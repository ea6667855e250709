import { localName, xmlTokens } from '../../../common/text/xml-tokens.ts';
import { inTurns, type Turns } from '../../../machine/in-turns.ts';
import { utcStamp } from '../ics/ics-time.ts';
import { unreadableAnswer } from './dav-client.ts';

const maxDepth = 48;
const maxNodes = 500_000;
const declaration = '<?xml version="1.0" encoding="utf-8"?>';
const namespaces = 'xmlns:d="DAV:" xmlns:c="urn:ietf:params:xml:ns:caldav"';

export const principalRequest = propfind('d:current-user-principal');

export const homeRequest = propfind(
  'c:calendar-home-set',
  'c:calendar-user-address-set',
  'c:schedule-default-calendar-URL',
);

export const calendarsRequest = propfind(
  'd:resourcetype',
  'd:displayname',
  'c:supported-calendar-component-set',
  'd:current-user-privilege-set',
);

/** What a server says of one of its addresses. */
export interface DavResponse {
  href: string;
  /** Of the whole address, or of a property that the server failed to give. */
  status?: number;
  /** The properties that it could give. */
  prop: XmlNode;
}

/** Fails for anything else than a whole answer: taken for an empty one, it would look as if all was deleted. */
export async function readMultistatus(text: string): Promise<DavResponse[]> {
  const document = await inTurns(parseXml(text));
  if (document?.name !== 'multistatus') {
    throw unreadableAnswer();
  }
  return document.kids.flatMap((response) => {
    const href = response.name === 'response' && xmlText(response, 'href');
    const failed = response.kids.map(statusOf).find((status = 0) => status >= 500);
    return href ? { href, status: statusOf(response) ?? failed, prop: givenProperties(response) } : [];
  });
}

function givenProperties({ kids }: XmlNode): XmlNode {
  const given = kids.filter(({ name }) => name === 'propstat').filter((propstat) => isSuccess(statusOf(propstat)));
  const properties = given.flatMap((propstat) => xmlChild(propstat, 'prop')?.kids ?? []);
  return { name: 'prop', attributes: '', text: '', kids: properties };
}

function isSuccess(status = 200): boolean {
  return status >= 200 && status < 300;
}

/** Of a line such as "HTTP/1.1 404 Not Found". */
function statusOf(node: XmlNode): number | undefined {
  const code = /\s(\d{3})(?=\s|$)/.exec(xmlText(node, 'status') ?? '')?.[1];
  return code ? Number(code) : undefined;
}

/** The addresses in a property. */
export function davHrefs(node: XmlNode | undefined): string[] {
  return (node?.kids ?? []).flatMap((kid) => (kid.name === 'href' && kid.text.trim()) || []);
}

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

/** The first element of a text. Nothing when it breaks off, or is deeper or larger than an honest answer. */
function* parseXml(xml: string): Turns<XmlNode | undefined> {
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

function propfind(...names: string[]): string {
  const properties = names.map((name) => `<${name}/>`).join('');
  return `${declaration}<d:propfind ${namespaces}><d:prop>${properties}</d:prop></d:propfind>`;
}

/** Every event that touches the window, with its text. */
export function eventsRequest(from: number, to: number): string {
  const range = `<c:time-range start="${utcStamp(from)}" end="${utcStamp(to)}"/>`;
  const events = `<c:comp-filter name="VCALENDAR"><c:comp-filter name="VEVENT">${range}</c:comp-filter></c:comp-filter>`;
  const wanted = '<d:prop><d:getetag/><c:calendar-data/></d:prop>';
  return `${declaration}<c:calendar-query ${namespaces}>${wanted}<c:filter>${events}</c:filter></c:calendar-query>`;
}
