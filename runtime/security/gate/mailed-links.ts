// A link that came by mail may be a key to an account. It stays one when the agent that has read the letter hands it on: to
// another agent or a part, in a to-do, a note or a file, or to itself in another context.

import { weekMs } from '../../../common/time/durations.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import type { Services } from '../../services.ts';
import type { ToolDefinition } from '../../tools/tool-definition.ts';
import { resultText, type ToolCallResult } from '../../tools/tool-result.ts';
import { plainPath } from './standing-links.ts';

const ns = 'security.mailed-links';
const links = /(?:https?:\/\/)?((?:[\w-]+\.)+[\w-]+(?::\d+)?\/[^\s"'<>]*)/gi;

/** Of what a tool shows of letters, before anything in it is masked. */
export function noteMailedLinks(
  { kv, clock }: Pick<Services, 'kv' | 'clock'>,
  tool: ToolDefinition | undefined,
  result: ToolCallResult,
): void {
  if (!tool?.showsLetters || result.isError) return;
  const found = [...resultText(result).matchAll(links)].flatMap(([, link]) => tryParseUrl(`http://${link}`) ?? []);
  if (found.length === 0) return;
  const now = clock.now();
  kv.together(() => {
    kv.deleteOlder(ns, now - weekMs);
    for (const key of new Set(found.filter(isMoreThanSite).map(keyOf))) kv.set(ns, key, true, now);
  });
}

export function cameByMail({ kv }: Pick<Services, 'kv'>, url: URL): boolean {
  return isMoreThanSite(url) && kv.has(ns, keyOf(url));
}

/** A bare site is a key to nothing. */
export function isMoreThanSite({ pathname, search }: URL): boolean {
  return pathname !== '/' || search !== '';
}

/** Nobody can read the link from it. */
function keyOf({ host, pathname }: URL): string {
  return sha256Hex(`${host.replace(/^www\./, '')}/${plainPath(pathname)}`);
}
