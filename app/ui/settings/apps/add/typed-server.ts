import type { NamedValue } from '../../../../../common/secrets/parse-secrets-text.ts';
import { tryParseUrl } from '../../../../../common/web-hosts.ts';

// The rules for a server that the person types in.

/** What the app is called when the person gives no name: "notion" for https://mcp.notion.com/mcp. */
export function nameForServer(target: string, args: readonly string[] = []): string {
  const addresses = [target, ...args].map((word) => /https?:\/\/\S+/i.exec(word)?.[0]);
  const host = addresses.map((address) => tryParseUrl(address ?? '')?.hostname).find(Boolean);
  if (host) return nameForHost(host);
  const program =
    args.find((arg) => /^@[^/]+\/./.test(arg)) ??
    args.find((arg) => !arg.startsWith('-') && /mcp/i.test(arg)) ??
    target;
  const file = program.split(/[\\/]/).at(-1) ?? '';
  return file.replace(/(?<=.)[@:].*$/, '').replace(/\.(exe|cmd|bat|ps1|com|m?js|py)$/i, '') || 'app';
}

function nameForHost(host: string): string {
  if (/^[\d.]+$/.test(host)) return host;
  return host.replace(/^(www|mcp|api)\./i, '').split('.')[0] || host;
}

/** Quotes hold a word with blanks together, also in its middle: --folder="My notes". */
export function splitCommand(text: string): { command: string; args: string[] } {
  const words = text.match(/("[^"]*"|'[^']*'|\S)+/g) ?? [];
  const [command = '', ...args] = words.map((word) => word.replace(/"([^"]*)"|'([^']*)'/g, '$1$2'));
  return { command, args };
}

/** Plain http within the home is allowed, with a remark. */
export function isHomeNetwork(address: string): boolean {
  return /^http:\/\/(10\.\d+|192\.168|172\.(1[6-9]|2\d|3[01]))\.\d+\.\d+(?=[:/?#]|$)|^http:\/\/(\[fd[\da-f:]+\]|[^/@:?#\s]+\.local)(?=[:/?#]|$)/i.test(
    address.trim(),
  );
}

export const homeNetworkNote = 'Not encrypted: for your home network only';

/** Headers or environment variables by name, or why they cannot be used. */
export function namedValues(
  kind: 'headers' | 'env',
  rows: readonly NamedValue[],
): { values: Record<string, string>; problem?: string } {
  const given = rows
    .map(({ name, value }) => [name.trim(), value] as const)
    .filter(([name, value]) => name || value.trim());
  const values = Object.fromEntries(given);
  if (given.some(([name]) => !name)) return { values, problem: 'Give every value a name' };
  const allowed = kind === 'headers' ? /^[\w!#$%&'*+.^`|~-]+$/ : /^[^\s=]+$/;
  const odd = given.find(([name]) => !allowed.test(name));
  if (odd) return { values, problem: `"${odd[0]}" is not a ${kind === 'headers' ? 'header' : 'variable'} name` };
  const names = given.map(([name]) => (kind === 'headers' ? name.toLowerCase() : name));
  const twin = given.find((_, index) => names.indexOf(names[index] ?? '') < index);
  return twin ? { values, problem: `"${twin[0]}" is there twice` } : { values };
}
