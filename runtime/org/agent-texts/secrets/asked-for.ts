import { splitWords } from '../../../../common/text/fold-text.ts';
import { comparedText, foldForMatch } from '../../../../common/text/keywords.ts';
import { siteHost, siteMatchScore } from '../../../net/sites.ts';
import type { Services } from '../../../services.ts';
import { colleagueView } from '../../../visibility/colleague-turn.ts';
import type { SecretEntry } from './secret-entries.ts';

/** The turn that looks into the catalog. One for others uses a secret once the owner says yes, and so only has to find it. */
export interface SecretReader {
  runId: string | undefined;
}

interface Asked {
  text: string;
  /** Of the page that it is for. */
  host?: string;
}

/** Words that names of secrets share. */
const kindWords = /^(?:access|account|api|card|code|key|konto|login|passwor[dt]|pin|secret|token|zugang)$/;

export function readsForOthers(services: Services, { runId }: SecretReader): boolean {
  return colleagueView(services, runId) !== undefined;
}

/** Without what the owner wrote about it, or how it is used. */
export function onlyHandles({ id, label, route, kind, source, fields, handles }: SecretEntry): SecretEntry {
  return { id, label, route, kind, source, fields, handles, uses: 0 };
}

/** Whether others name it, by its site or all of its name: a single word would let them guess what there is. */
export function isSecretAskedFor({ label, source = '' }: SecretEntry, { text, host }: Asked): boolean {
  if (host && siteMatchScore(host, source) > 0) return true;
  const folded = foldForMatch(text);
  const site = siteHost(source);
  const said = new Set(splitWords(comparedText(text)));
  if (site && folded.split(/[\s"'(),;]+/).some((word) => siteHost(word) === site)) return true;
  const name = splitWords(comparedText(label));
  const own = name.filter((word) => !kindWords.test(word));
  const needed = own.length > 0 ? own : name;
  return needed.length > 0 && needed.every((word) => said.has(word));
}
