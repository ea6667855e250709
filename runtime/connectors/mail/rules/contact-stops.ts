import { stat } from 'node:fs/promises';
import { isAbsolute, relative, resolve } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { connectorHas } from '../../../../common/connectors/transports.ts';
import { isPlainObject } from '../../../../common/json.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { listText } from '../../../../common/text/present-texts.ts';
import { readFile, readFileSync } from '../../../../machine/files/open-file.ts';
import { realPathWithin, resolveRealPath } from '../../../../machine/files/real-path.ts';
import type { Connector } from '../../../storage/connectors/connector.ts';
import type { Need } from '../../../tools/tool-definition.ts';
import { MailError } from '../mailbox/mail-error.ts';
import { asciiDomain } from '../mime/mail-address.ts';

interface ContactStops {
  addresses: Set<string>;
  domains: Set<string>;
}

const maxListBytes = 16 * mebibyte;

/**
 * Refuses a mail to anybody on the list. The file is read anew each time, so that a stop counts at once; a list that
 * cannot be read stops every mail.
 */
export async function checkContactStops(path: string | undefined, recipients: readonly string[]): Promise<void> {
  if (path === undefined) return;
  const stops = await readStops(path).catch(() => {
    throw new MailError(
      `Not sent: the contact-stop list ${path} could not be read or is not valid (a relative path is read from the company workspace).`,
    );
  });
  for (const recipient of recipients) {
    const address = attempt(() => normalizeAddress(recipient));
    if (!address) throw new MailError(`Not sent: ${recipient} cannot be checked against the contact-stop list.`);
    if (isStopped(stops, address)) throw new MailError('Not sent: recipient matches an explicit contact stop.');
  }
}

/**
 * The list stands in a file that agents may write: they add to it, and ask to take somebody off. `path` is what they write,
 * or delete, without a text: anything could then take its place.
 */
export function stopNeeds(connectors: readonly Connector[], workspace: string, path: string, text?: string): Need[] {
  const real = resolveRealPath(path, workspace);
  const lists = connectors.flatMap((connector) => {
    const list = connectorHas(connector, 'letters') && connector.mail.contactStopFile;
    return list ? resolveRealPath(contactStopPath(list, workspace)) : [];
  });
  const touched = lists.filter((list) =>
    text === undefined ? realPathWithin(real, list) : realPathWithin(list, real),
  );
  const lifted = [...new Set(touched)].flatMap((list) => {
    const before = attempt(() => readFileSync(list, 'utf8'));
    return text === undefined && before === undefined ? [] : liftedStops(before ?? '', text ?? '[]');
  });
  if (lifted.length === 0) return [];
  const named = lifted.length > 3 ? [...lifted.slice(0, 3), countOf(lifted.length - 3, 'other')] : lifted;
  const about = `Agents could write letters again to ${listText(named)}, who must get none.`;
  return [{ capability: 'setup', eachTime: true, about }];
}

/** Those who could get letters again if this text took the place of that list. A broken one may have named anybody. */
function liftedStops(before: string, after: string): string[] {
  const now = attempt(() => parseStops(after));
  if (!now) return [];
  const old = attempt(() => parseStops(before));
  if (!old) return ['somebody'];
  const gone = [...old.addresses].filter((address) => !isStopped(now, address));
  return [...gone, ...[...old.domains].filter((domain) => !isStopped(now, `@${domain}`))];
}

/** In lower case, and as the name servers know it. */
function normalizeDomain(text: string): string {
  const domain = asciiDomain(text.trim().toLowerCase().replace(/\.$/, ''));
  if (domain.split('.').every((label) => /^[a-z0-9]([a-z0-9-]*[a-z0-9])?$/.test(label))) return domain;
  throw new Error('not a domain');
}

function normalizeAddress(text: string): string {
  const [local = '', domain, ...more] = text.trim().toLowerCase().split('@');
  if (domain === undefined || more.length > 0 || !/^[^\s<>]+$/.test(local)) throw new Error('not an address');
  return `${local}@${normalizeDomain(domain)}`;
}

function isStopped({ addresses, domains }: ContactStops, address: string): boolean {
  if (addresses.has(address)) return true;
  const labels = address.slice(address.indexOf('@') + 1).split('.');
  return labels.some((_, from) => domains.has(labels.slice(from).join('.')));
}

async function readStops(path: string): Promise<ContactStops> {
  if (!isAbsolute(path)) throw new Error('relative');
  const file = await stat(path);
  if (!file.isFile() || file.size > maxListBytes) throw new Error('no list');
  return parseStops(await readFile(path, 'utf8'));
}

function parseStops(text: string): ContactStops {
  const entries: unknown = JSON.parse(text.replace(/^\ufeff/, ''));
  if (!Array.isArray(entries)) throw new Error('no list');
  const stops: ContactStops = { addresses: new Set(), domains: new Set() };
  for (const entry of entries) {
    if (!isPlainObject(entry) || entry.status !== 'DNC') throw new Error('no stop');
    for (const address of textsOf(entry.addresses)) stops.addresses.add(normalizeAddress(address));
    for (const domain of textsOf(entry.organization_domains)) stops.domains.add(normalizeDomain(domain));
  }
  return stops;
}

function textsOf(value: unknown = []): string[] {
  if (Array.isArray(value) && value.every((text) => typeof text === 'string')) return value;
  throw new Error('no texts');
}

/** A relative path is taken inside the workspace. One that leads out of it stays relative, and is refused later. */
export function contactStopPath(path: string, workspace: string | undefined): string {
  if (!workspace || isAbsolute(path) || /^([a-z]:[\\/]|[\\/]{2})/i.test(path)) return path;
  const resolved = resolve(workspace, path.replaceAll('\\', '/'));
  const inside = relative(workspace, resolved);
  return inside && !/^\.\.([\\/]|$)/.test(inside) && !isAbsolute(inside) ? resolved : path;
}
