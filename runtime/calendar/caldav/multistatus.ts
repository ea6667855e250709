import { inTurns } from '../../../machine/in-turns.ts';
import { unreadableAnswer } from './dav-client.ts';
import { parseXml, type XmlNode, xmlChild, xmlText } from './xml.ts';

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
