import { isPlainObject, trimmed } from '../../../common/json.ts';
import type { MailServer } from '../mail/mail-server.ts';

const defaultPorts = {
  imap: { implicit: 993, starttls: 143 },
  smtp: { implicit: 465, starttls: 587 },
};

/** A server as the person wrote it; nothing without a host. */
export function mailServerBlock(value: unknown, protocol: 'imap' | 'smtp'): MailServer | undefined {
  if (!isPlainObject(value)) return undefined;
  const host = trimmed(value.host);
  if (!host) return undefined;
  const tls = value.tls === 'starttls' ? 'starttls' : 'implicit';
  return { host, port: portOf(value.port) ?? defaultPorts[protocol][tls], tls };
}

function portOf(value: unknown): number | undefined {
  const port = typeof value === 'string' && /^\d+$/.test(value.trim()) ? Number(value) : value;
  return typeof port === 'number' && Number.isSafeInteger(port) && port > 0 ? port : undefined;
}
