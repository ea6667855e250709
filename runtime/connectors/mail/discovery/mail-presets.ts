import { domainAllowed } from '../../../../common/web-hosts.ts';
import type { Addresses } from '../../../outside/addresses.ts';
import type { MailServer } from '../../../storage/connectors/connector.ts';
import type { MailLookup } from './lookup-mail-servers.ts';

interface MailPreset {
  domains: string[];
  imap: keyof Addresses;
  smtp: keyof Addresses;
}

const gmail: MailPreset = { domains: ['gmail.com', 'googlemail.com'], imap: 'gmailImap', smtp: 'gmailSmtp' };

const mailPresets: readonly MailPreset[] = [
  gmail,
  { domains: ['icloud.com', 'me.com', 'mac.com'], imap: 'icloudImap', smtp: 'icloudSmtp' },
  {
    domains: ['yahoo.com', 'yahoo.de', 'yahoo.fr', 'yahoo.co.uk', 'ymail.com', 'rocketmail.com'],
    imap: 'yahooImap',
    smtp: 'yahooSmtp',
  },
  { domains: ['gmx.de', 'gmx.net', 'gmx.at', 'gmx.ch'], imap: 'gmxImap', smtp: 'gmxSmtp' },
  { domains: ['web.de'], imap: 'webDeImap', smtp: 'webDeSmtp' },
  { domains: ['fastmail.com', 'fastmail.fm'], imap: 'fastmailImap', smtp: 'fastmailSmtp' },
  // Its bridge runs on this computer.
  { domains: ['proton.me', 'protonmail.com', 'protonmail.ch', 'pm.me'], imap: 'protonImap', smtp: 'protonSmtp' },
];

const microsoftMail = /^(outlook|hotmail|live|msn|windowslive|passport)\.[a-z]{2,3}(\.[a-z]{2})?$/;
const microsoftHosts = ['mail.protection.outlook.com', 'outlook.com', 'mx.microsoft', 'hotmail.com'];
const googleHosts = ['google.com', 'googlemail.com', 'psmtp.com'];

const microsoftRefusal = {
  unsupported: 'Outlook and Microsoft 365 allow mail access only through Microsoft sign-in, which is not built yet.',
};

export function presetForDomain(domain: string, addresses: Addresses): MailLookup | undefined {
  if (microsoftMail.test(domain)) return microsoftRefusal;
  return serversOf(
    mailPresets.find(({ domains }) => domains.includes(domain)),
    addresses,
  );
}

/** The people who have mail there have nothing else in common. */
export function isPublicMailDomain(domain: string): boolean {
  return microsoftMail.test(domain) || mailPresets.some(({ domains }) => domains.includes(domain));
}

/** By the host that takes a domain's mail. */
export function presetForHost(host: string, addresses: Addresses): MailLookup | undefined {
  if (domainAllowed(googleHosts, host)) return serversOf(gmail, addresses);
  if (domainAllowed(microsoftHosts, host)) return microsoftRefusal;
  return serversOf(
    mailPresets.find(({ domains }) => domainAllowed(domains, host)),
    addresses,
  );
}

function serversOf(preset: MailPreset | undefined, addresses: Addresses): MailLookup | undefined {
  return preset && { imap: serverAt(addresses[preset.imap]), smtp: serverAt(addresses[preset.smtp]) };
}

function serverAt(address = ''): MailServer {
  const { protocol, hostname, port } = new URL(address);
  return { host: hostname, port: Number(port), tls: protocol.endsWith('s:') ? 'implicit' : 'starttls' };
}
