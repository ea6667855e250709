import { domainAllowed } from '../web-hosts.ts';

type ServerAddress<Protocol extends string> = `${Protocol}${'s' | ''}://${string}:${number}`;

/** `imaps:` and `smtps:` are TLS at once. null: looked for, as at any domain that isn't known. */
type MailServers = { imap: ServerAddress<'imap'>; smtp: ServerAddress<'smtp'> } | { imap: null; smtp: null };

type MailService = MailServers & {
  name: string;
  /** Of its people's addresses, and of its own servers. */
  domains: readonly string[];
  caldav: `https://${string}` | null;
  /** It refuses the password with which people sign in on its page. */
  wantsAppPassword: boolean;
};

/**
 * The mail services whose servers are known. What is said of them, and where their mail and calendars are looked for, is made
 * from this table; each server has its own among the `Addresses`, such as `gmxImap`.
 */
export const mailServices = {
  gmail: {
    name: 'Gmail',
    domains: ['gmail.com', 'googlemail.com'],
    imap: 'imaps://imap.gmail.com:993',
    smtp: 'smtps://smtp.gmail.com:465',
    caldav: null,
    wantsAppPassword: true,
  },
  icloud: {
    name: 'iCloud',
    domains: ['icloud.com', 'me.com', 'mac.com'],
    imap: 'imaps://imap.mail.me.com:993',
    smtp: 'smtp://smtp.mail.me.com:587',
    caldav: 'https://caldav.icloud.com',
    wantsAppPassword: true,
  },
  fastmail: {
    name: 'Fastmail',
    domains: ['fastmail.com', 'fastmail.fm'],
    imap: 'imaps://imap.fastmail.com:993',
    smtp: 'smtps://smtp.fastmail.com:465',
    caldav: 'https://caldav.fastmail.com',
    wantsAppPassword: false,
  },
  gmx: {
    name: 'GMX',
    domains: ['gmx.de', 'gmx.net', 'gmx.at', 'gmx.ch'],
    imap: 'imaps://imap.gmx.net:993',
    smtp: 'smtp://mail.gmx.net:587',
    caldav: 'https://caldav.gmx.net',
    wantsAppPassword: false,
  },
  webDe: {
    name: 'web.de',
    domains: ['web.de'],
    imap: 'imaps://imap.web.de:993',
    smtp: 'smtp://smtp.web.de:587',
    caldav: 'https://caldav.web.de',
    wantsAppPassword: false,
  },
  mailboxOrg: {
    name: 'mailbox.org',
    domains: ['mailbox.org'],
    imap: null,
    smtp: null,
    caldav: 'https://dav.mailbox.org',
    wantsAppPassword: false,
  },
  posteo: {
    name: 'Posteo',
    domains: ['posteo.de', 'posteo.net'],
    imap: null,
    smtp: null,
    caldav: 'https://posteo.de:8443',
    wantsAppPassword: false,
  },
  yahoo: {
    name: 'Yahoo',
    domains: ['yahoo.com', 'yahoo.de', 'yahoo.fr', 'yahoo.co.uk', 'ymail.com', 'rocketmail.com'],
    imap: 'imaps://imap.mail.yahoo.com:993',
    smtp: 'smtps://smtp.mail.yahoo.com:465',
    caldav: 'https://caldav.calendar.yahoo.com',
    wantsAppPassword: true,
  },
  // Its bridge runs on this computer.
  proton: {
    name: 'Proton',
    domains: ['proton.me', 'protonmail.com', 'protonmail.ch', 'pm.me'],
    imap: 'imap://127.0.0.1:1143',
    smtp: 'smtp://127.0.0.1:1025',
    caldav: null,
    wantsAppPassword: false,
  },
} as const satisfies Record<string, MailService>;

export type MailServiceId = keyof typeof mailServices;

export const mailServiceIds = Object.keys(mailServices) as MailServiceId[];

const microsoftMail = /^(outlook|hotmail|live|msn|windowslive|passport)\.[a-z]{2,3}(\.[a-z]{2})?$/;

/** Microsoft lets nobody in by a password, neither to mail nor to calendars. */
export function isMicrosoftMail(domain: string): boolean {
  return microsoftMail.test(domain);
}

/** The names of those for which it holds. */
export function mailServiceNames(holds: (service: MailService) => boolean): string[] {
  return Object.values<MailService>(mailServices).flatMap((service) => (holds(service) ? service.name : []));
}

export function mailServiceAt(domain: string): MailServiceId | undefined {
  return mailServiceIds.find((id) => mailServices[id].domains.some((name) => name === domain));
}

/** By the host of one of its servers. */
export function mailServiceOfHost(host: string): MailServiceId | undefined {
  return mailServiceIds.find((id) => domainAllowed(mailServices[id].domains, host));
}
