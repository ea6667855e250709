import { attempt } from '../../../common/attempt.ts';
import type { ShellAddress } from '../../../common/desktop/shell-addresses.ts';

export type SandboxAddress =
  | { kind: 'lib'; file: string }
  | { kind: 'app'; messageId: string; blockIndex: number }
  | { kind: 'page'; name: string };

/** What an address of the sandbox names: a file of its library, a message's mini-app, or a page that an agent made. */
export function sandboxAddress({ host, path }: ShellAddress): SandboxAddress | undefined {
  const rest = path.replace(/^\/+/, '');
  if (host === 'lib') return /^[a-z0-9_-]+\.js$/.test(rest) ? { kind: 'lib', file: rest } : undefined;
  if (host === 'app') {
    const [, messageId, index] = /^\/([a-z]{2,4}_[a-z0-9]{8,40})\/(\d{1,4})\/?$/.exec(path) ?? [];
    return messageId ? { kind: 'app', messageId, blockIndex: Number(index) } : undefined;
  }
  const name = host === 'page' && attempt(() => decodeURIComponent(rest));
  return name && !/[/\\\0]/.test(name) ? { kind: 'page', name } : undefined;
}
