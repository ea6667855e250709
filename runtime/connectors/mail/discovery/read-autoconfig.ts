import { isHostName } from '../../../../common/web-hosts.ts';
import type { MailServer } from '../../../storage/connectors/connector.ts';
import type { MailLookup } from './lookup-mail-servers.ts';

interface FoundServer {
  server: MailServer;
  /** Only where the provider wants another login than the address. */
  user?: string;
}

const encryptions = new Map<string, MailServer['tls']>([
  ['SSL', 'implicit'],
  ['STARTTLS', 'starttls'],
]);
const passwordMethods = ['password-cleartext', 'password-encrypted', 'plain'];

/** The servers of a document that a provider publishes; none unless it names both. */
export function readAutoconfig(xml: string, address: string, domain: string): MailLookup | undefined {
  const find = (name: string, type: string) => {
    for (const block of elementsOf(xml, name, type)) {
      const found = autoconfigServer(block, address, domain);
      if (found) return found;
    }
    return undefined;
  };
  const [imap, smtp] = [find('incomingServer', 'imap'), find('outgoingServer', 'smtp')];
  return imap && smtp && { imap: imap.server, smtp: smtp.server, ...(imap.user && { user: imap.user }) };
}

function autoconfigServer(block: string, address: string, domain: string): FoundServer | undefined {
  const textOf = (name: string) => [...elementsOf(block, name)][0]?.trim() ?? '';
  const host = textOf('hostname').replaceAll('%EMAILDOMAIN%', domain).toLowerCase();
  const port = Number(textOf('port'));
  const tls = encryptions.get(textOf('socketType').toUpperCase());
  const methods = [...elementsOf(block, 'authentication')].map((method) => method.trim().toLowerCase());
  const takesPassword = methods.length === 0 || methods.some((method) => passwordMethods.includes(method));
  if (!isHostName(host) || !(Number.isInteger(port) && port >= 1 && port <= 65_535) || !tls || !takesPassword) {
    return undefined;
  }
  const server = { host, port, tls };
  return textOf('username') === '%EMAILLOCALPART%' ? { server, user: address.split('@')[0] } : { server };
}

/** What stands in each such element. One pass: after an element without an end there is nothing more. */
function* elementsOf(xml: string, name: string, type?: string): Generator<string> {
  const start = new RegExp(`<${name}${type ? '(\\s[^<>]*)' : ''}>`, 'gi');
  const end = new RegExp(`</${name}\\s*>`, 'gi');
  for (let match = start.exec(xml); match; match = start.exec(xml)) {
    end.lastIndex = start.lastIndex;
    const closing = end.exec(xml);
    if (!closing) return;
    const isWanted = !type || new RegExp(`\\stype\\s*=\\s*["']${type}["']`, 'i').test(match[1] ?? '');
    if (isWanted) yield xml.slice(start.lastIndex, closing.index);
    start.lastIndex = end.lastIndex;
  }
}
