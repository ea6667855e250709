import { urlHost } from '../../../common/web-hosts.ts';

/** As a table takes one. Other signs than "=" begin plain texts, too. */
const formula = /(?:^|[\t\r\n])\s*(=|[+@-](?=\S))([^\t\r\n]*)/g;
/** They ask other PCs, whatever the table's language calls them, with what stands in its cells. */
const fetching = /(?:[\p{L}.]*(?:WEB|ВЕБ)[\p{L}.]+|[\p{L}.]+WEB|NETTJENESTE|VERKKOPALVELU|DDE|RTD|IMAGE|BILD)\s*\(/iu;
const address = /\b[a-z]+:\/\/[^\s"'#)\]]+/i;

/** The site that a formula in this text asks, "" where only its cells say which; nothing when none asks any. */
export function siteOfFormula(text: string): string | undefined {
  for (const [, sign, body = ''] of text.matchAll(formula)) {
    const [url = ''] = address.exec(body) ?? [];
    // A link is only shown.
    const isReference = sign === '=' && url && !/^\s*HYPERLINK\s*\(/i.test(body);
    if (isReference || fetching.test(body)) return urlHost(url);
  }
  return undefined;
}
