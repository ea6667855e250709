import type { Readable } from 'node:stream';
import { stripVTControlCharacters } from 'node:util';
import { tryParseUrl } from '../../../../../common/web-hosts.ts';

const signInHosts = [
  'auth.openai.com',
  'chat.openai.com',
  'platform.openai.com',
  'chatgpt.com',
  'claude.ai',
  'claude.com',
  'console.anthropic.com',
];
const maxStreamChars = 65_536;
const maxLineChars = 8192;

export interface SignInPage {
  url?: string;
  code?: string;
}

/** Reports the page's address and the one-time code as they appear. The stream is drained to its end. */
export function watchSignInOutput(stream: Readable, wantsCode: boolean, found: (page: SignInPage) => void): void {
  const page: SignInPage = {};
  let codeAnnounced = false;
  let rest = '';
  let read = 0;

  const examine = (line: string) => {
    page.url ??= signInUrlIn(line);
    const words = line.search(/one-time code/i);
    if (wantsCode && (codeAnnounced || words >= 0)) {
      page.code ??= /\b[A-Z0-9]{4,5}-[A-Z0-9]{4,6}\b/.exec(codeAnnounced ? line : line.slice(words))?.[0];
      codeAnnounced = true;
    }
  };
  stream.setEncoding('utf8').on('data', (chunk: string) => {
    if (read >= maxStreamChars || (page.url && (page.code || !wantsCode))) return;
    const lines = (rest + chunk.slice(0, maxStreamChars - read)).split(/[\r\n]/);
    read += chunk.length;
    // Enough of an overlong line is kept to drop it whole when it ends.
    rest = (lines.pop() ?? '').slice(0, maxLineChars + 1);
    for (const line of lines) if (line.length <= maxLineChars) examine(stripVTControlCharacters(line));
    found({ ...page });
  });
}

/** The address is given as it was parsed, so that whoever opens it reads the host that was checked. */
function signInUrlIn(line: string): string | undefined {
  for (const [text] of line.matchAll(/https:\/\/[^\s"'<>`\p{Cc}]+/gu)) {
    const url = tryParseUrl(text.replace(/[).,;:!?\]}]+$/, ''));
    if (url && !url.username && !url.password && !url.port && isSignInHost(url.hostname)) return url.href;
  }
  return undefined;
}

function isSignInHost(hostname: string): boolean {
  const host = hostname.replace(/\.$/, '');
  return signInHosts.some((allowed) => host === allowed || host.endsWith(`.${allowed}`));
}
