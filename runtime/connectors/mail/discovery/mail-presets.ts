import {
  isMicrosoftMail,
  type MailServiceId,
  mailServiceAt,
  mailServiceOfHost,
} from '../../../../common/connectors/mail-services.ts';
import { domainAllowed } from '../../../../common/web-hosts.ts';
import type { Addresses } from '../../../outside/addresses.ts';
import type { MailServer } from '../../../storage/connectors/connector.ts';
import type { MailLookup } from './lookup-mail-servers.ts';

/** Whose servers take the mail of other domains, too. */
const microsoftHosts = ['mail.protection.outlook.com', 'outlook.com', 'mx.microsoft', 'hotmail.com'];
const googleHosts = ['google.com', 'googlemail.com', 'psmtp.com'];

const microsoftRefusal = {
  unsupported: 'Outlook and Microsoft 365 allow mail access only through Microsoft sign-in, which is not built yet.',
};

export function presetForDomain(domain: string, addresses: Addresses): MailLookup | undefined {
  return isMicrosoftMail(domain) ? microsoftRefusal : serversOf(mailServiceAt(domain), addresses);
}

/** By the host that takes a domain's mail. */
export function presetForHost(host: string, addresses: Addresses): MailLookup | undefined {
  if (domainAllowed(microsoftHosts, host)) return microsoftRefusal;
  return serversOf(domainAllowed(googleHosts, host) ? 'gmail' : mailServiceOfHost(host), addresses);
}

function serversOf(service: MailServiceId | undefined, addresses: Addresses): MailLookup | undefined {
  const [imap, smtp] = service ? [addresses[`${service}Imap`], addresses[`${service}Smtp`]] : [];
  return imap && smtp ? { imap: serverAt(imap), smtp: serverAt(smtp) } : undefined;
}

function serverAt(address: string): MailServer {
  const { protocol, hostname, port } = new URL(address);
  return { host: hostname, port: Number(port), tls: protocol.endsWith('s:') ? 'implicit' : 'starttls' };
}
