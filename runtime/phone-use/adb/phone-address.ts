import { isIPv4, isIPv6 } from 'node:net';
import { throwBadRequest } from '../../../common/errors.ts';

export interface PhoneAddress {
  host: string;
  /** "host:port", or "[host]:port". */
  address: string;
}

const label = /^[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/i;

/** Nothing for a text that is no address with a port. */
export function phoneAddressIn(text: string): PhoneAddress | undefined {
  const [, six, plain, digits] = /^(?:\[([\da-f:.]{2,45})\]|([^:\s]{1,253})):(\d{1,5})$/i.exec(text.trim()) ?? [];
  const port = Number(digits);
  if (!(port >= 1 && port <= 65_535)) return undefined;
  if (six) return isIPv6(six) ? { host: six, address: `[${six}]:${port}` } : undefined;
  return plain && isHost(plain) ? { host: plain, address: `${plain}:${port}` } : undefined;
}

export function readPhoneAddress(text: string): PhoneAddress {
  return (
    phoneAddressIn(text) ?? throwBadRequest('Give the IP address and port shown on the phone, like 192.168.1.20:37099.')
  );
}

function isHost(text: string): boolean {
  return /^[\d.]+$/.test(text) ? isIPv4(text) : text.split('.').every((part) => label.test(part));
}
